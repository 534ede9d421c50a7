#include "display/expert/interrupt_routes.h"

#include <gtest/gtest.h>

#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
constexpr u32 kGroup = 5, kLink = 8, kController = 0x40;
constexpr u64 kBase = 0x1000, kMask = 0x2C;

// Runs `on_read` after the next read of the mask, as if another thread had preempted the reading thread.
struct RouteRegisters : soc::RegisterStorage {
  u64 read(u64 offset, int width) override {
    const u64 value = get(offset, width);
    if (offset == kMask)
      if (const auto run = std::exchange(on_read, {})) run();
    return value;
  }
  std::function<void()> on_read;
};

struct InterruptRoutesTest : testing::Test {
  RouteRegisters registers;
  NativeRegisterWindow window{kBase, 0x48, registers};
  const RegisterWindow mapped{kBase, 0x48, 1};
  InterruptRoutes routes;
};

TEST_F(InterruptRoutesTest, ThreadsCanChangeTheSameGroupAtTheSameTime) {
  native_start_threads();
  registers.on_read = [&] {
    native_start_thread(kTestThreadPriority + 1, [&] { routes.set(mapped, kGroup, kController, true); });
  };
  routes.set(mapped, kGroup, kLink, true);
  EXPECT_EQ(registers.get(kMask), kLink | kController);
}

TEST_F(InterruptRoutesTest, LostSelectionsAreRestored) {
  for (const u32 mask : {kLink, kController}) routes.set(mapped, kGroup, mask, true);
  routes.set(mapped, kGroup, kLink, false);
  registers.clear();
  registers.logs = true;
  for (int again = 0; again < 2; ++again) routes.restore(mapped);
  EXPECT_EQ(registers.writes, (std::vector<soc::RegisterStorage::Write>{{kMask, 4, kController}}));
}
}  // namespace
