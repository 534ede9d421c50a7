// needs: images/dispfw
// Frames with presentation times, between which the coprocessor sleeps.
#include <gtest/gtest.h>

#include "display/burnin/protocol.h"
#include "display/burnin/screen_time.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

namespace {
constexpr u64 kTicks = 24'000'000;  // ticks in a second

// Brings the display up to a steady state before each test. The boot argument has to be patched
// into the image before `boot`, and one ordinary frame is completed before `enableAOT` is set.
struct Pacing : testing::Test {
  explicit Pacing(std::string_view boot_arguments = "", bool counts_wear = false) {
    machine.session.image.patches().set('bArg', boot_arguments);
    machine.session.boot();
    driver.registry.set_frame_timing();
    driver.connect();
    machine.session.run_until([&] { return machine.panel.is_on(); });
    machine.session.run_for(3 * soc::DisplayPipe::kFramePeriod);
    if (counts_wear) driver.start_burn_in_tracking();
    set(GXV::RuntimeProperty::enableNormalMode, true);
    driver.wait(driver.show({}, 100));
    set(GXV::RuntimeProperty::enableAOT, true);
  }
  void set(GXV::RuntimeProperty id, bool on) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, static_cast<u32>(id), on), CallStatus());
  }

  // Submits frames that are due at intervals of two seconds, and runs until they were shown.
  void show_frames(u32 frames) {
    // Presentation times are absolute chip ticks, so they are counted from the current time.
    const u64 start = machine.chip.ticks();
    for (u32 i = 1; i <= frames; ++i) {
      driver.due = start + 2 * i * kTicks;
      driver.show({}, i);
    }
    // For 4 frames this runs 9 seconds: the last frame is due after 8, which leaves one second to
    // show it.
    machine.session.run_for((2 * frames + 1) * soc::kSecond);
  }

  // Must be declared before `driver`, which is bound to a member of it.
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST_F(Pacing, CoreWakesShortlyBeforeAFrameIsDue) {
  struct Shown {
    u32 colour;
    u64 time;
  };
  std::vector<Shown> shown;
  // Installed after the constructor has waited for frame 100, so only the timed frames are
  // recorded.
  machine.pipe.on_picture = [&](const soc::Picture& picture) {
    shown.push_back({picture.at(0, 0), machine.chip.ticks()});
  };
  const u64 start = machine.chip.ticks();
  constexpr u32 kFrames = 4;
  show_frames(kFrames);
  ASSERT_EQ(shown.size(), kFrames);
  for (u32 i = 0; i < kFrames; ++i) {
    EXPECT_EQ(shown[i].colour, i + 1);
    EXPECT_GE(shown[i].time, start + 2 * (i + 1) * kTicks);
    // At most a twentieth of a second late, which is 1,200,000 ticks.
    EXPECT_LE(shown[i].time, start + 2 * (i + 1) * kTicks + kTicks / 20);
  }
  // One wake-up per frame.
  EXPECT_EQ(machine.wake_timer.wake_ups, kFrames);
}

TEST_F(Pacing, HostCanReadHowLongThePanelWasOn) {
  ScreenTimeRecord before{}, after{};
  EXPECT_EQ(driver.get_record(bic_protocol::kScreenTime, before), CallStatus());
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(driver.get_record(bic_protocol::kScreenTime, after), CallStatus());
  EXPECT_TRUE(after.is_running);
  EXPECT_EQ(after.seconds, before.seconds + 5);
}

// The display's controller records the panel's wear, unless a boot argument disables this.
struct PanelWear : Pacing, testing::WithParamInterface<const char*> {
  // `GetParam` is static, so it can be used before the `WithParamInterface` base is constructed.
  PanelWear() : Pacing(GetParam(), true) {}
};
TEST_P(PanelWear, IsRecordedForFramesWithPresentationTimes) {
  constexpr u32 kFrames = 4;
  show_frames(kFrames);
  // An empty argument starts with the terminating zero, so all 4 frames must be counted. Frame 100
  // must not be, although tracking starts before it.
  EXPECT_EQ(machine.pipe.controller.counted_frames, *GetParam() ? 0 : kFrames);
}
INSTANTIATE_TEST_SUITE_P(, PanelWear, testing::Values("", "gxv_disable_aot_bis=1"),
                         [](const auto& info) { return *info.param ? "Never" : "Usually"; });
}  // namespace
