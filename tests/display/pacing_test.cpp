// needs: images/dispfw
// Frames that have their times, so that the coprocessor sleeps between them.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

namespace {
constexpr u64 kTicks = 24'000'000;  // a second

struct Pacing : testing::Test {
  Pacing() {
    machine.session.boot();
    driver.registry.node["swmpr-t-nclks"] = {1000};
    driver.registry.node["frame-duration-nclks"] = {400'000};
    driver.connect();
    machine.session.run_until([&] { return machine.panel.is_on(); });
    machine.session.run_for(3 * soc::DisplayPipe::kFrame);
    set(GXV::RuntimeProperty::enableNormalMode, true);
    set(GXV::RuntimeProperty::enableAOT, true);
  }
  void set(GXV::RuntimeProperty id, bool on) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, static_cast<u32>(id), on), HostCode());
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST_F(Pacing, TheCoreIsWokenUpShortlyBeforeAFrameIsDue) {
  struct Shown {
    u32 colour;
    u64 time;
  };
  std::vector<Shown> shown;
  machine.pipe.on_picture = [&](const soc::Picture& picture) {
    shown.push_back({picture.at(0, 0), machine.chip.ticks()});
  };
  const u64 start = machine.chip.ticks();
  constexpr u32 kFrames = 4;
  for (u32 i = 1; i <= kFrames; ++i) {
    driver.due = start + 2 * i * kTicks;
    driver.show({}, i);
  }
  machine.session.run_for((2 * kFrames + 1) * soc::kSecond);
  ASSERT_EQ(shown.size(), kFrames);
  for (u32 i = 0; i < kFrames; ++i) {
    EXPECT_EQ(shown[i].colour, i + 1);
    EXPECT_GE(shown[i].time, start + 2 * (i + 1) * kTicks);
    EXPECT_LE(shown[i].time, start + 2 * (i + 1) * kTicks + kTicks / 20);
  }
  EXPECT_EQ(machine.wake_timer.wake_ups, kFrames);
}
}  // namespace
