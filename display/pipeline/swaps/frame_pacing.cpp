#include "display/pipeline/swaps/frame_pacing.h"

#include <algorithm>

#include "common/durations.h"
#include "display/library/log.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
u64 second() { return _ksq_timer_us_to_ticks(kSecond); }
u64 frame() { return (second() + 59) / 60; }
}  // namespace

void FramePacing::init(KSQ_workloop& workloop) {
  settings_frame_.init<&FramePacing::submit_settings_frame>(*this, workloop);
  delayed_begin_.init<&FramePacing::delayed_swap_begin>(*this, workloop);
  wake_up_.init<&FramePacing::submit_wake_up_frame>(*this, workloop);
}

// --- Frames with presentation times ----------------------------------------------------------------------------------

void FramePacing::delay_swap_begin(u64 time) {
  // The longest timeout in milliseconds. If it ends before the swap is due, the remaining delay is calculated again.
  constexpr u64 kMaxTime = 3'600'000;
  if (delayed_begin_.is_armed() && time >= delayed_until_) return;
  delayed_until_ = time;
  const u64 start = _ksq_timebase_now() + second() / 59;
  const u64 milliseconds = time > start ? _ksq_timer_ticks_to_us(time - start) / kMillisecond : 0;
  delayed_begin_.arm(static_cast<u32>(std::clamp<u64>(milliseconds, 1, kMaxTime) * kMillisecond));
}

void FramePacing::schedule_swaps() {
  if (display_.aot_enabled()) schedule_presentation_wakeup(true);
}

// Finds the first long pause between the presentation times of the queued frames, and lets the core sleep until the
// pause ends.
void FramePacing::schedule_presentation_wakeup(bool keeps_timer) {
  if (!keeps_timer) delayed_begin_.cancel();
  if (queue_.is_empty()) return;
  const u64 period = frame(), first = queue_.first()->swap.presentation_time;
  u64 estimate = _ksq_timebase_now() - period;
  bool is_first = true;
  for (const SwapRequest& request : queue_) {
    const u64 time = request.swap.presentation_time;
    if (time > estimate + 3 * period) {
      first_after_pause_ = request.swap.swap_id;
      if (!is_first && keeps_timer) holds_.take_activity_hold(ActivityHolds::kUpcomingFrames);
      display_.set_wake_up_time(is_first || keeps_timer ? time : first);
      return;
    }
    estimate = std::max(estimate + period, time);
    last_before_pause_ = request.swap.swap_id;
    is_first = false;
  }
}

// Called when the host goes to sleep. Switches the display off if the next frame is due much later or there is none.
// The host may already have disabled the display. Then the panel refreshes itself, and is switched on if a frame is due.
void FramePacing::on_host_asleep() {
  const bool is_asleep = display_.is_asleep();
  if (!display_.is_host_asleep() || !(display_.has_timings() || is_asleep)) return;
  if (queue_.is_empty() || is_next_frame_after_pause()) {
    // The first frame may have changed since the host disabled the display.
    schedule_presentation_wakeup(false);
    display_.sleep_until_next_frame();
  } else if (is_asleep) {
    display_.wake_for_frame();
  }
}

// Called when the timer for the next frame expires. The pipe may have received this frame earlier, because the display was
// still on for the previous frame or for a new brightness. In this case, the display must not stay on until a later frame.
void FramePacing::on_wake_up_time() {
  schedule_swaps();
  if (!queue_.is_empty() && !is_next_frame_after_pause())
    display_.wake_for_frame();
  else if (display_.is_host_asleep() && !wake_up_.is_armed())
    display_.sleep_until_next_frame();
}

void FramePacing::on_frame_started() {
  if (!display_.aot_enabled()) holds_.release_activity_hold(ActivityHolds::kUpcomingFrames);
}

void FramePacing::on_frame_shown(u32 swap_id) {
  const bool is_last = swap_id == last_before_pause_;
  if (is_last && display_.is_host_asleep() && !wake_up_.is_armed()) display_.sleep_until_next_frame();
  if (is_last) holds_.release_activity_hold(ActivityHolds::kUpcomingFrames);
  holds_.release_activity_hold(ActivityHolds::kBrightness);
  if (is_adjacent_to_pause(swap_id)) schedule_presentation_wakeup(true);
}

// Returns the presentation time for a frame that the firmware creates. In always-on mode, frames that show a picture
// follow all queued frames. Wake-up frames, and all frames outside always-on mode, are due immediately.
u64 FramePacing::submission_time(u32 intent, const SwapRequest* pending) const {
  u64 time = _ksq_timebase_now();
  if (!display_.aot_enabled() || !SwapQueue::intent_shows_frame(intent) || intent == kWakeUpForBrightness ||
      intent == kWakeUpForPresentation)
    return time;
  const auto follow = [&](const SwapRequest& request) {
    if (request.swap.presentation_time > time) time = request.swap.presentation_time + 1;
  };
  if (pending) follow(*pending);
  for (const SwapRequest& request : queue_) follow(request);
  return time;
}

// --- Changes of the brightness ---------------------------------------------------------------------------------------

bool FramePacing::is_next_frame_after_pause() const {
  const SwapRequest* const next = queue_.first();
  return next && next->swap.presentation_time > _ksq_timebase_now() + 3 * frame();
}

void FramePacing::schedule_wake_up_frame() {
  constexpr u32 kAFrameOrTwo = 32 * kMillisecond;
  wake_up_.arm(kAFrameOrTwo);
}

void FramePacing::submit_wake_up_frame() {
  if (!display_.is_host_asleep()) return;
  if (queue_.is_empty()) {
    display_.sleep_until_next_frame();
    return;
  }
  if (!is_next_frame_after_pause()) return;
  static_cast<void>(display_.submit_internal_swap(kWakeUpForPresentation));
  display_.swap_begin_gated();
}

void FramePacing::brightness_changed() {
  if (!display_.is_host_asleep() || !is_next_frame_after_pause()) return;
  holds_.take_activity_hold(ActivityHolds::kBrightness);
  static_cast<void>(display_.submit_internal_swap(kWakeUpForBrightness));
  const SwapRequest* const next = queue_.first();
  if (next && next->swap.intent == kWakeUpForBrightness) {
    display_.swap_begin_gated();
    return;
  }
  log_error("GXV watcher_cb(): queueing failed\n");
  holds_.release_activity_hold(ActivityHolds::kBrightness);
}

// --- New settings ----------------------------------------------------------------------------------------------------

void FramePacing::request_kpe() {
  has_pending_settings_ = true;
  if (!settings_frame_.is_armed()) arm_kpe_timer();
}

// Called when the registers of a frame are about to be written. Settings that change from now on are applied by the
// next frame.
bool FramePacing::consume_pending_settings() {
  settings_frame_.cancel();
  return std::exchange(has_pending_settings_, false);
}

// Keeps the settings for another frame, which is created after a second instead of the usual interval, because the next
// frames may fail as well.
void FramePacing::on_frame_failed() {
  has_pending_settings_ = true;
  settings_frame_.arm(kSecond);
}

void FramePacing::on_no_frame_ready() {
  if (has_pending_settings_) request_kpe();
}

// Schedules a frame 25 ms after the previous one, or 42 ms after it if less than 17 ms of the 25 ms remain. If the
// previous frame was more than 25 ms ago, the new one is scheduled 25 ms from now.
void FramePacing::arm_kpe_timer() {
  constexpr u64 kMaxTime = 25, kFrame = 17;  // milliseconds
  const u64 since_last = _ksq_timer_ticks_to_us(_ksq_timebase_now() - last_frame_time_) / kMillisecond;
  const u64 remaining = since_last > kMaxTime ? kMaxTime : kMaxTime - since_last;
  const u32 interval = static_cast<u32>(remaining < kFrame ? remaining + kFrame : remaining);
  trace(TraceCode::settings_frame_armed, interval);
  settings_frame_.arm(static_cast<u32>(interval * kMillisecond));
}

void FramePacing::submit_settings_frame() {
  if (display_.has_timings()) static_cast<void>(display_.submit_internal_swap(kSettingsFrame));
}

}  // namespace GXV
