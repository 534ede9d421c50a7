#include "display/pipeline/swaps/frame_pacing.h"

#include <gtest/gtest.h>

#include "display/native/host.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
using GXV::SwapRequest;
constexpr soc::Time kMs = soc::kMillisecond;
constexpr u64 kTicks = 24'000;  // ticks in a millisecond

struct FramePacing : testing::Test, GXV::FramePacing::Display {
  FramePacing() {
    native_start_threads();
    workloop.init("pacing", 16384, 16);
    pacing.init(workloop);
    set_always_on(true);
    link_resumed = false;  // the host is asleep
  }
  ~FramePacing() override {
    while (SwapRequest* const request = queue.first()) queue.remove(*request);
  }
  bool supports_always_on() const override { return true; }
  bool is_enabled() const override { return is_on; }
  bool has_timings() const override { return has_power && is_on; }
  bool is_asleep() const override { return has_power && !is_on; }
  bool is_swap_pending() const override { return has_frame; }
  bool is_panel_ready() const override { return has_link; }
  void set_enabled(bool on) override { is_on = on; }
  void keep_core_awake(bool on) override { is_held = on; }
  void set_wake_up_time(u64 time) override { wake_up = time; }
  GXVStatus submit_internal_swap(u32 intent) override {
    intents.push_back(intent);
    return GXV_OK;
  }
  void swap_begin_gated() override { ++begins; }

  void set_always_on(bool on) { EXPECT_EQ(properties.set(GXV::RuntimeProperty::enableAOT, on), GXV_OK); }
  u32 add(u64 delay) {  // `delay` until the frame is due, in milliseconds
    const Ref<SwapRequest> request = queue.start_swap(0);
    request->swap.presentation_time = _ksq_timebase_now() + delay * kTicks;
    queue.queue_swap(*request);
    return request->swap.swap_id;
  }
  template <typename Action>
  void run(Action action) {
    workloop.runAction(action);
  }
  void run(void (GXV::FramePacing::*operation)()) {  // also handles the events that follow
    workloop.runAction([&] { (pacing.*operation)(); });
    chip.run_for(kMs);
  }

  NativeChip chip;
  UPWorkloop workloop;
  GXV::SwapHistory history;
  GXV::SwapReports reports{[] { return !link_resumed; }};
  GXV::SwapQueue queue{history, reports};
  GXV::PropMgr properties;
  GXV::FramePacing pacing{*this, properties, queue};
  bool has_power = true, has_link = true, is_on = true, has_frame = false, is_held = false;
  u64 wake_up = 0;
  u32 begins = 0;
  std::vector<u32> intents;
};

TEST_F(FramePacing, AppliesNewSettingsInAFrameAfter17To33Milliseconds) {
  const struct {
    u32 since_last, interval;  // milliseconds
  } cases[] = {{5, 20}, {12, 30}, {25, 17}, {40, 25}};
  for (const auto& [since_last, interval] : cases) {
    run([&] { pacing.frame_done(_ksq_timebase_now()); });
    chip.run_for(since_last * kMs + kMs / 10);
    run([&] { pacing.request_kpe(); });
    intents.clear();
    chip.run_for(interval * kMs - kMs / 2);
    run([&] { pacing.request_kpe(); });  // a second request does not delay the frame
    EXPECT_TRUE(intents.empty()) << since_last;
    chip.run_for(kMs);
    EXPECT_EQ(intents, std::vector<u32>{19}) << since_last;
  }
  run([&] {
    EXPECT_TRUE(pacing.consume_pending_settings());  // true: this frame applies the new settings
    EXPECT_FALSE(pacing.consume_pending_settings());
  });
  chip.run_for(100 * kMs);
  EXPECT_EQ(intents.size(), 1u);
}

TEST_F(FramePacing, KeepsNewSettingsUntilAFrameAppliesThem) {
  const auto kicks = [&](u32 milliseconds) {
    intents.clear();
    chip.run_for(milliseconds * kMs);
    return intents.size();
  };
  run([&] {
    pacing.request_kpe();
    EXPECT_TRUE(pacing.consume_pending_settings());
    pacing.request_kpe();  // the settings change while the frame's registers are being written
  });
  EXPECT_EQ(kicks(100), 1u);
  run([&] { pacing.on_no_frame_ready(); });  // the frame was cancelled
  EXPECT_EQ(kicks(100), 1u);
  run([&] {
    EXPECT_TRUE(pacing.consume_pending_settings());
    pacing.on_no_frame_ready();
  });
  EXPECT_EQ(kicks(100), 0u);
  run([&] { pacing.on_frame_failed(); });
  EXPECT_EQ(kicks(900), 0u);
  EXPECT_EQ(kicks(200), 1u);
  run([&] { EXPECT_TRUE(pacing.consume_pending_settings()); });
}

TEST_F(FramePacing, LetsThePanelRefreshItselfDuringLongPauses) {
  const u32 first = add(10), last = add(30), far = add(10'000);
  const u64 due = queue.last()->swap.presentation_time;
  run([&] { pacing.schedule_swaps(); });
  EXPECT_EQ(wake_up, due);
  for (const u32 id : {first, last}) {
    EXPECT_TRUE(is_on);
    const Ref<SwapRequest> shown = queue.remove(*queue.find(id));
    run([&] { pacing.on_frame_shown(id); });
    run(&GXV::FramePacing::on_swap_completed);
  }
  EXPECT_FALSE(is_on);
  EXPECT_TRUE(pacing.is_adjacent_to_pause(far));
  EXPECT_FALSE(pacing.is_adjacent_to_pause(first));
}

// When the host goes to sleep, the panel may already refresh itself, because the host has disabled the display. Frames are
// still shown, but the display stays disabled afterwards.
TEST_F(FramePacing, ShowsFramesOfADisplayThatTheHostHasDisabled) {
  is_on = false;
  add(10);
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_TRUE(is_on && is_held);  // this core stays awake until the frame is shown
  queue.remove(*queue.first());
  add(10'000);
  run(&GXV::FramePacing::on_swap_completed);
  EXPECT_FALSE(is_on || is_held);
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_FALSE(is_on || is_held);
  EXPECT_EQ(wake_up, queue.first()->swap.presentation_time);
  link_resumed = true;
  run(&GXV::FramePacing::on_host_awake);
  EXPECT_FALSE(is_on || is_held);
}

TEST_F(FramePacing, PausesTheDisplayOnlyAfterTheCurrentFrame) {
  has_frame = true;
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_TRUE(is_on && is_held);
  has_frame = false;
  run([&] { pacing.request_kpe(); });
  run(&GXV::FramePacing::on_swap_completed);
  EXPECT_TRUE(is_on);  // the new settings need another frame
  run([&] { EXPECT_TRUE(pacing.consume_pending_settings()); });
  run(&GXV::FramePacing::on_swap_completed);
  EXPECT_FALSE(is_on || is_held);
}

TEST_F(FramePacing, DoesNotWaitForAFrameThatOnlyTheHostCanComplete) {
  add(0);
  queue.first()->swap.enabled = 1;  // the frame has a layer, which is not ready
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_FALSE(is_on || is_held);
}

// The host may have switched off only the panel. Neither a frame nor new settings can reach it.
TEST_F(FramePacing, LetsTheCoreSleepWhileThePanelIsOff) {
  has_link = false;
  run(&GXV::FramePacing::request_kpe);
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_FALSE(is_held);
  add(10);
  run(&GXV::FramePacing::on_wake_up_time);
  EXPECT_FALSE(is_held);
}

// The host may select always-on mode while the display has no power. Disabling the display would end this mode.
TEST_F(FramePacing, DoesNotChangeADisplayWithoutPower) {
  has_power = false;
  for (const bool has_due_frame : {false, true}) {
    if (has_due_frame) add(10);
    run(&GXV::FramePacing::on_host_asleep);
    EXPECT_TRUE(is_on && !is_held) << has_due_frame;
  }
}

TEST_F(FramePacing, EnablesTheDisplayAgainWhenTheHostWakesUp) {
  run(&GXV::FramePacing::on_host_asleep);
  EXPECT_FALSE(is_on);
  link_resumed = true;
  run(&GXV::FramePacing::on_host_awake);
  EXPECT_TRUE(is_on);
  run(&GXV::FramePacing::on_wake_up_time);
  EXPECT_TRUE(is_on);
}

// If the host enables the display before the frame has ended, it stays on.
TEST_F(FramePacing, DisablesTheDisplayAgainIfTheHostWakesUpDuringAFrame) {
  for (const bool enables : {false, true}) {
    is_on = link_resumed = false;
    add(10);
    run(&GXV::FramePacing::on_host_asleep);
    queue.remove(*queue.first());
    has_frame = link_resumed = true;
    run(&GXV::FramePacing::on_host_awake);
    EXPECT_TRUE(is_on);
    if (enables) run(&GXV::FramePacing::on_host_request);
    has_frame = false;
    run(&GXV::FramePacing::on_swap_completed);
    EXPECT_EQ(is_on, enables);
  }
}

TEST_F(FramePacing, KeepsTheStateThatTheHostRequestsAsSoonAsItIsAwake) {
  run(&GXV::FramePacing::on_host_asleep);
  link_resumed = true;
  run(&GXV::FramePacing::on_host_request);  // the host disables the display, which is already off
  run(&GXV::FramePacing::on_host_awake);
  EXPECT_FALSE(is_on);
}

TEST_F(FramePacing, BeginsAFrameShortlyBeforeItsPresentationTime) {
  const u64 due = _ksq_timebase_now() + 100 * kTicks;
  run([&] {
    // The earliest of the requested times counts.
    for (const u64 later : {500, 0, 700}) pacing.delay_swap_begin(due + later * kTicks);
  });
  chip.run_for(82 * kMs);
  EXPECT_EQ(begins, 0u);
  chip.run_for(3 * kMs);
  EXPECT_EQ(begins, 1u);
  run([&] { pacing.delay_swap_begin(~u64{0}); });  // a time that is never reached
  chip.run_for(soc::kSecond);
  EXPECT_EQ(begins, 1u);
}

TEST_F(FramePacing, SchedulesItsOwnPicturesAfterThoseOfTheHost) {
  add(1'000);
  add(2'000);
  const u64 last = queue.last()->swap.presentation_time;
  EXPECT_EQ(pacing.submission_time(3, nullptr), last + 1);
  EXPECT_LT(pacing.submission_time(kSettingsFrame, nullptr), last);
  EXPECT_LT(pacing.submission_time(kWakeUpForPresentation, nullptr), last);
  set_always_on(false);
  EXPECT_LT(pacing.submission_time(3, nullptr), last);
}

TEST_F(FramePacing, AddsAFrameForNewBrightnessIfTheNextIsNotDueSoon) {
  add(40);
  const auto change = [&] {
    intents.clear();
    run(&GXV::FramePacing::schedule_wake_up_frame);
    EXPECT_TRUE(is_on);
    chip.run_for(33 * kMs);
    return intents;
  };
  EXPECT_TRUE(change().empty());
  queue.remove(*queue.first());
  EXPECT_TRUE(change().empty());
  EXPECT_FALSE(is_on);
  add(1'000);
  EXPECT_EQ(change(), std::vector<u32>{22});
  link_resumed = true;  // while the host is awake, it creates the frames itself
  is_on = true;
  EXPECT_TRUE(change().empty());
}
}  // namespace
