#include "display/pipeline/swaps/display_sleep.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct DisplaySleep : testing::Test, GXV::DisplaySleep::Display {
  DisplaySleep() {
    native_start_threads();
    workloop.init("sleep", 16384, 16);
    sleep.init(workloop);
  }
  bool is_host_asleep() const override { return host_sleeps; }
  bool is_swap_pending() const override { return has_frame; }
  bool has_new_settings() const override { return has_settings; }
  bool is_enabled() const override { return is_on; }
  bool is_asleep() const override { return !is_on; }
  void set_enabled(bool on) override { is_on = on; }
  void keep_core_awake(bool on) override { is_held = on; }

  void run(void (GXV::DisplaySleep::*operation)()) {
    workloop.runAction([&] { (sleep.*operation)(); });
    chip.run_for(soc::kMillisecond);
  }

  NativeChip chip;
  UPWorkloop workloop;
  GXV::DisplaySleep sleep{*this};
  bool host_sleeps = true, has_frame = false, has_settings = false, is_on = true, is_held = false;
};

TEST_F(DisplaySleep, PausesTheDisplayOnlyAfterTheCurrentFrame) {
  has_frame = true;
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  EXPECT_TRUE(is_on);
  has_frame = false;
  has_settings = true;
  run(&GXV::DisplaySleep::on_swap_completed);
  EXPECT_TRUE(is_on);  // the new settings need another frame
  has_settings = false;
  run(&GXV::DisplaySleep::on_swap_completed);
  EXPECT_FALSE(is_on);
  run(&GXV::DisplaySleep::wake_for_frame);
  EXPECT_TRUE(is_on && is_held);  // this core stays awake until the frame is shown
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  EXPECT_FALSE(is_on || is_held);
}

TEST_F(DisplaySleep, EndsWhenTheHostWakesUp) {
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  EXPECT_FALSE(is_on);
  host_sleeps = false;
  run(&GXV::DisplaySleep::on_host_awake);
  EXPECT_TRUE(is_on);
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  EXPECT_TRUE(is_on);
}

TEST_F(DisplaySleep, KeepsTheStateThatTheHostRequestsAsSoonAsItIsAwake) {
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  host_sleeps = false;
  run(&GXV::DisplaySleep::on_host_request);  // the host disables the display, which is already off
  run(&GXV::DisplaySleep::on_host_awake);
  EXPECT_FALSE(is_on);
}

// The host may disable the display before it sleeps. Frames are still shown, but the display stays disabled afterwards.
TEST_F(DisplaySleep, ShowsFramesOfADisplayThatTheHostHasDisabled) {
  is_on = false;
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  EXPECT_FALSE(is_on || is_held);
  run(&GXV::DisplaySleep::wake_for_frame);
  EXPECT_TRUE(is_on && is_held);
  run(&GXV::DisplaySleep::sleep_until_next_frame);
  host_sleeps = false;
  run(&GXV::DisplaySleep::on_host_awake);
  EXPECT_FALSE(is_on || is_held);
}
}  // namespace
