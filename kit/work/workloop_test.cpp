#include "kit/work/workloop.h"

#include <gtest/gtest.h>

#include <string_view>

#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"
#include "kit/log.h"

void zlk_assertion_failed(const char*, u32, const char*, const char* details) { throw Stopped(details); }

namespace {
TEST(KitWorkloop, StopsTheImageWithTheStatusIfItCannotBeCreated) {
  native_start_threads();
  constexpr u32 kInvalidPriority = 0;
  try {
    ZLKWorkloop::create("lamp", kKitStackSize, kInvalidPriority);
    FAIL();
  } catch (const Stopped& stopped) {
    EXPECT_EQ(std::string_view(stopped.what()), "KSQ_workloop_init:80000008");
  }
}
}  // namespace
