// needs: images/sensefw_wx72
// Measures the core's time for each frame. The simulated core takes one nanosecond per instruction.
#include <gtest/gtest.h>

#include "host/sense/machine.h"
#include "host/sense/touches.h"

namespace {
struct SensingSpeed : testing::Test {
  SensingSpeed() {
    machine.session.boot();
    machine.session.run_for(soc::kSecond);
  }
  soc::Time busy_for_a_second() {
    const soc::Time before = machine.chip.core.busy();
    machine.session.run_for(soc::kSecond);
    return machine.chip.core.busy() - before;
  }

  host::SensingMachine machine{"sensefw_wx72"};
};

TEST_F(SensingSpeed, TouchFrameWithAFingerTakesFewInstructions) {
  ASSERT_EQ(host::calibrate_touch(machine.host), IoStatus::ok);
  ASSERT_EQ(machine.host.trigger(kTouch), IoStatus::ok);
  // Objects that are on the glass from the start are not treated as fingers.
  machine.session.run_for(soc::kSecond);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{11, 15}}; });
  machine.session.run_for(soc::kSecond);
  constexpr soc::Time kFrames = soc::kSecond / soc::TouchController::kScanPeriod;
  const soc::Time each = busy_for_a_second() / kFrames;
  RecordProperty("for a frame", std::to_string(each));
  EXPECT_LE(each, 40'000);
}

TEST_F(SensingSpeed, OpticalFrameWithBeatsTakesFewInstructions) {
  constexpr u8 kMode = 0x00, kBeats = 6;
  ASSERT_EQ(machine.host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, IoStatus::ok);
  ASSERT_EQ(machine.host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  ASSERT_EQ(machine.host.set(kTelurix, kMode, {kBeats}).status, IoStatus::ok);
  machine.session.run_for(5 * soc::kSecond);
  soc::Time frames = 0;
  const std::function<void(bool)> call = machine.optical_front_end->frame_is_ready;
  machine.optical_front_end->frame_is_ready = [&](bool level) {
    frames += level;
    call(level);
  };
  const soc::Time busy = busy_for_a_second();
  ASSERT_GT(frames, 0u);
  RecordProperty("for a frame", std::to_string(busy / frames));
  EXPECT_LE(busy / frames, 17'000);
}
}  // namespace
