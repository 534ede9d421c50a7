#include "display/pipeline/panel/panel_lighting.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
constexpr soc::Time kMs = soc::kMillisecond;

struct PanelLightUpSequence : testing::Test, GXV::PanelLightUpSequence::Panel {
  PanelLightUpSequence() {
    native_start_threads();
    workloop.init("panel", 16384, 16);
    lighting.init(workloop);
  }
  bool can_be_lit() const override { return has_link; }
  bool has_displayed_layer() const override { return has_picture; }
  bool is_panel_lit_by_host() override { return host_lights; }
  void set_display_visible_gated(bool on) override { is_lit = on; }
  void on_panel_light_steady() override { ++frames_allowed; }

  void turn_on(soc::Time earliest = 0) {
    workloop.runAction([&] {
      lighting.turn_on(earliest ? _ksq_timebase_now() + earliest * 24 / soc::kMicrosecond : 0);
      has_link = true;
      lighting.on_link_ready();
    });
  }
  void turn_off() {
    workloop.runAction([&] {
      lighting.turn_off();
      lighting.on_power_lost();
      has_link = has_picture = false;
    });
  }
  void show_frame() {
    workloop.runAction([&] {
      has_picture = true;
      lighting.on_frame_shown();
    });
  }

  NativeChip chip;
  UPWorkloop workloop;
  GXV::PanelLightUpSequence lighting{*this};
  bool has_link = false, has_picture = false, host_lights = false, is_lit = false;
  int frames_allowed = 0;
};

TEST_F(PanelLightUpSequence, LightsUpWithTheFirstFrame) {
  for (int again = 0; again < 2; ++again) {
    turn_on();
    chip.run_for(kMs);
    EXPECT_TRUE(lighting.is_panel_light_steady());
    EXPECT_FALSE(is_lit);
    show_frame();
    EXPECT_TRUE(is_lit);
    turn_off();
    EXPECT_FALSE(is_lit);
  }
}

TEST_F(PanelLightUpSequence, StaysDarkUntilTheEarliestAllowedTime) {
  turn_on(30 * kMs);
  show_frame();
  chip.run_for(29 * kMs);
  EXPECT_FALSE(is_lit);
  chip.run_for(2 * kMs);
  EXPECT_TRUE(is_lit);
}

TEST_F(PanelLightUpSequence, StaysDarkIfSwitchedOffBeforeItMayLight) {
  turn_on(30 * kMs);
  show_frame();
  turn_off();
  has_link = has_picture = true;
  chip.run_for(100 * kMs);
  EXPECT_FALSE(is_lit);
}

TEST_F(PanelLightUpSequence, LightsUp109MillisecondsAfterTheLinkIsReady) {
  lighting.protect_from_flashing(false);
  for (const bool by_host : {false, true}) {
    host_lights = by_host;
    frames_allowed = 0;
    turn_on();
    chip.run_for(108 * kMs);
    EXPECT_FALSE(is_lit);
    chip.run_for(2 * kMs);
    EXPECT_EQ(is_lit, !by_host);
    EXPECT_FALSE(lighting.is_panel_light_steady());
    chip.run_for(20 * kMs);
    EXPECT_TRUE(lighting.is_panel_light_steady());
    EXPECT_EQ(frames_allowed, 1);
    turn_off();
    EXPECT_FALSE(lighting.is_panel_light_steady());
  }
}

TEST_F(PanelLightUpSequence, LightsAgainAfterBeingSwitchedOffAtAnyStep) {
  lighting.protect_from_flashing(false);
  for (const soc::Time after : {1 * kMs, 108 * kMs, 110 * kMs, 128 * kMs}) {
    turn_on();
    chip.run_for(after);
    workloop.runAction([&] { lighting.turn_off(); });  // unlike turn_off() above, keeps the panel's power on
    chip.run_for(kMs);
    turn_on();
    chip.run_for(130 * kMs);
    EXPECT_TRUE(lighting.is_panel_light_steady());
    EXPECT_TRUE(is_lit);
    turn_off();
  }
}
}  // namespace
