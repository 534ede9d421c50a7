#include "display/framebuffer/display_power.h"

#include <gtest/gtest.h>

#include <string>

#include "display/library/scheduler.h"
#include "display/native/host.h"
#include "display/protocol/driver_calls.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct DisplayPower : testing::Test, GXV::DisplayPower::Display {
  DisplayPower() {
    native_start_threads();
    workloop.init("power", 16384, 16);
    power.controls_power = true;
    host.answer(driver_calls::notify_host_value, [this](u32) {
      if (on_answer) on_answer();
      return u32{0};
    });
  }
  void await_pending_swap() override { steps += "wait "; }
  bool is_swap_pending() const override { return has_frame; }
  bool can_use_link() const override { return has_link; }
  bool aot_enabled() const override { return stays_on; }
  void end_frame_pacing() override { stays_on = false; }
  void set_asleep(bool on) override { steps += on ? "sleep " : "wake "; }
  void blank_panel() override { steps += "hide "; }
  void start_timing_generator() override {
    EXPECT_TRUE(power.has_timings());
    steps += "start ";
  }
  void stop_timing_generator() override {
    EXPECT_TRUE(power.has_timings());  // the last frame needs the timings
    steps += "stop ";
    if (pause) workloop.commandSleep(this, _ksq_timebase_now() + pause);
  }
  void on_timing_generator_stopped() override {
    EXPECT_FALSE(power.has_timings());
    steps += "stopped ";
    call_host(driver_calls::notify_host_value, false);
  }
  void unblank_panel() override { steps += "show "; }
  void on_light_up_allowed() override { steps += "light "; }
  void on_display_state_changed(bool has_timings, bool is_visible) override {
    told = {has_timings, is_visible};
  }
  void on_ready_for_next_swap() override { ++begins; }

  std::string change(const DisplayStateRequest& request) {
    steps.clear();
    workloop.runAction([&] { EXPECT_EQ(power.set_display_state_gated(request), GXV_OK); });
    return steps;
  }

  NativeChip chip;
  NativeHost host;
  UPWorkloop workloop;
  GXV::DisplayPower power{workloop, *this};
  bool has_frame = false, has_link = true, stays_on = false;
  u64 pause = 0;  // how long stopping the timings takes, in ticks
  u32 begins = 0;
  std::string steps;
  std::pair<bool, bool> told;
  std::function<void()> on_answer;
};

TEST_F(DisplayPower, SwitchesOnAndOffInSteps) {
  EXPECT_EQ(change({.powered = 1}), "wait ");  // the display is not enabled
  EXPECT_EQ(change({.enabled = 1}), "wait start show light ");
  EXPECT_EQ(told, std::pair(true, true));
  EXPECT_EQ(change({.enabled = 1, .powered = 1, .waits_for_idle = false}), "");
  has_frame = true;
  EXPECT_EQ(change({.powered = 0, .waits_for_idle = false}), "hide ");
  EXPECT_EQ(told, std::pair(true, false));
  has_frame = false;
  // The timings can stop now, because the last frame is complete.
  EXPECT_EQ(change({.only_if_changed = false}), "wait stop stopped ");
  has_link = false;
  EXPECT_EQ(change({.powered = 1}), "wait ");
  EXPECT_EQ(begins, 6u);  // on_ready_for_next_swap() is called at the end of each of the six changes
  power.controls_power = false;
  has_link = true;
  EXPECT_EQ(change({.only_if_changed = false}), "");
}

TEST_F(DisplayPower, LetsThePanelRefreshItselfInAlwaysOnMode) {
  change({.enabled = 1, .powered = 1});
  stays_on = true;
  EXPECT_EQ(change({.enabled = 0}), "wait sleep hide stop stopped ");
  EXPECT_TRUE(power.is_asleep());
  EXPECT_EQ(change({.enabled = 1}), "wait start show wake light ");
  EXPECT_FALSE(power.is_asleep());
  // No "sleep": without power, the panel can't refresh itself.
  EXPECT_EQ(change({.powered = 0}), "wait hide stop stopped ");
  change({.powered = 1});
  stays_on = true;
  change({.enabled = 0});
  // The panel refreshes itself now. To hide the picture before the power is switched off, the timings must run again.
  EXPECT_EQ(change({.powered = 0}), "wait start show wake light hide stop stopped ");
  EXPECT_FALSE(power.is_asleep());
}

// The change waits for the host's answer, so calls that the host makes before it answers must not wait for the change.
TEST_F(DisplayPower, AppliesRequestsThatTheHostMakesDuringAChange) {
  change({.enabled = 1, .powered = 1});
  on_answer = [&] {
    on_answer = nullptr;
    for (const u32 level : {0, 2}) EXPECT_EQ(power.set_display_state_gated({.powered = level}), GXV_OK);
    EXPECT_EQ(power.next_power_level(), 2u);
    EXPECT_FALSE(power.caller_may_wait());
  };
  EXPECT_EQ(change({.powered = 0}), "wait hide stop stopped wait start show light ");
  EXPECT_EQ(power.level(), 2u);
  EXPECT_TRUE(power.caller_may_wait());
}

// While the panel is being switched off, a new frame requests the timings, and the host repeats its request.
TEST_F(DisplayPower, StartsTheTimingsForAFrameThatArrivesDuringAChange) {
  change({.enabled = 1, .powered = 1});
  on_answer = [&] {
    on_answer = nullptr;
    has_frame = true;
    EXPECT_EQ(power.set_display_state_gated({.only_if_changed = false}), GXV_OK);
    EXPECT_EQ(power.set_display_state_gated({.powered = 0}), GXV_OK);
  };
  EXPECT_EQ(change({.powered = 0}), "wait hide stop stopped wait start ");
}

// The first caller sleeps while it switches the panel off. The others wait until this change has ended.
TEST_F(DisplayPower, RunsChangesOneAfterTheOther) {
  change({.enabled = 1, .powered = 1});
  pause = 24'000;
  steps.clear();
  std::vector<Ref<UPAsynchronousScheduler>> callers;
  for (const u32 level : {0, 1, 0}) {
    callers.push_back(UPAsynchronousScheduler::create("caller", 16384, 16));
    static_cast<void>(callers.back()->startThreadWithAction([this, level] {
      workloop.runAction([&] { static_cast<void>(power.set_display_state_gated({.powered = level})); });
    }));
    chip.run_for(100 * soc::kMicrosecond);
  }
  EXPECT_TRUE(power.is_changing());
  chip.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(power.is_changing());
  EXPECT_EQ(steps, "wait hide stop stopped wait start show light wait hide stop stopped ");
}
}  // namespace
