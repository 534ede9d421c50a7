#include "display/pipeline/swaps/display_rest.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct DisplayRest : testing::Test, GXV::DisplayRest::Display {
  DisplayRest() {
    native_start_threads();
    workloop.init("rest", 16384, 16);
    rest.init(workloop);
  }
  bool is_host_asleep() const override { return is_asleep; }
  bool is_swap_pending() const override { return has_frame; }
  bool has_new_settings() const override { return has_settings; }
  void set_enabled(bool on) override { is_on = on; }
  void hold_core(bool on) override { is_held = on; }

  void run(void (GXV::DisplayRest::*operation)()) {
    workloop.runAction([&] { (rest.*operation)(); });
    chip.run_for(soc::kMillisecond);
  }

  NativeChip chip;
  UPWorkloop workloop;
  GXV::DisplayRest rest{*this};
  bool is_asleep = true, has_frame = false, has_settings = false, is_on = true, is_held = false;
};

TEST_F(DisplayRest, PausesTheDisplayOnlyAfterTheCurrentFrame) {
  has_frame = true;
  run(&GXV::DisplayRest::rest_until_next_frame);
  EXPECT_TRUE(is_on);
  has_frame = false;
  has_settings = true;
  run(&GXV::DisplayRest::swap_is_over);
  EXPECT_TRUE(is_on);  // the new settings need another frame
  has_settings = false;
  run(&GXV::DisplayRest::swap_is_over);
  EXPECT_FALSE(is_on);
  run(&GXV::DisplayRest::come_back);
  EXPECT_TRUE(is_on && is_held);  // this core stays awake until the frame is shown
  run(&GXV::DisplayRest::rest_until_next_frame);
  EXPECT_FALSE(is_on || is_held);
}

TEST_F(DisplayRest, EndsWhenTheHostWakesUp) {
  run(&GXV::DisplayRest::rest_until_next_frame);
  EXPECT_FALSE(is_on);
  is_asleep = false;
  run(&GXV::DisplayRest::host_woke_up);
  EXPECT_TRUE(is_on);
  run(&GXV::DisplayRest::rest_until_next_frame);
  EXPECT_TRUE(is_on);
}
}  // namespace
