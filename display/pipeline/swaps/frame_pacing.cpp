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
  display_update_.init<&FramePacing::update_display>(*this, workloop);
}

GXVStatus FramePacing::on_property_changed(RuntimeProperty, bool) {
  if (!is_always_on_ || display_.supports_always_on()) return GXV_OK;
  log_error("GXV: AOT not supported.\n");
  return GXV_UNSUPPORTED;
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
  if (is_always_on_) schedule_presentation_wakeup(true);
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

void FramePacing::on_frame_started() {
  if (!is_always_on_) holds_.release_activity_hold(ActivityHolds::kUpcomingFrames);
}

void FramePacing::on_frame_shown(u32 swap_id) {
  if (swap_id == last_before_pause_) holds_.release_activity_hold(ActivityHolds::kUpcomingFrames);
  holds_.release_activity_hold(ActivityHolds::kBrightness);
  if (is_adjacent_to_pause(swap_id)) schedule_presentation_wakeup(true);
}

// Returns the presentation time for a frame that the firmware creates. In always-on mode, frames that show a picture
// follow all queued frames. Wake-up frames, and all frames outside always-on mode, are due immediately.
u64 FramePacing::submission_time(u32 intent, const SwapRequest* pending) const {
  u64 time = _ksq_timebase_now();
  if (!is_always_on_ || !SwapQueue::intent_shows_frame(intent) || intent == kWakeUpForBrightness ||
      intent == kWakeUpForPresentation)
    return time;
  const auto follow = [&](const SwapRequest& request) {
    if (request.swap.presentation_time > time) time = request.swap.presentation_time + 1;
  };
  if (pending) follow(*pending);
  for (const SwapRequest& request : queue_) follow(request);
  return time;
}

// --- While the host is asleep ----------------------------------------------------------------------------------------

bool FramePacing::is_next_frame_after_pause() const {
  const SwapRequest* const next = queue_.first();
  return next && next->swap.presentation_time > _ksq_timebase_now() + 3 * frame();
}

// A frame that is not ready is not due, because only the host can complete it.
bool FramePacing::is_frame_due() const {
  const SwapRequest* const next = queue_.first();
  return wake_up_.is_armed() || (next && next->is_ready() && !is_next_frame_after_pause());
}

// While the host is asleep, the display and this core are only on while a frame is due or being shown, or new settings
// need a frame. Switching the display off waits until the current frame has been handled, so this function is only called
// by an event.
void FramePacing::update_display() {
  if (link_resumed) restore_display();
  if (!is_aot_active()) return;
  if (!display_.has_timings() && !display_.is_asleep()) return;  // the host has switched the display off
  if (!was_enabled_) was_enabled_ = display_.is_enabled();
  if (is_frame_due() || is_in_use()) {
    keep_core_awake(true);
    if (display_.is_asleep()) display_.set_enabled(true);
    // A frame cannot reach a panel that the host itself has switched off. It waits until the host wakes up.
    if (!display_.is_panel_ready()) keep_core_awake(false);
  } else {
    display_.set_enabled(false);
    keep_core_awake(false);
  }
}

void FramePacing::keep_core_awake(bool on) {
  if (std::exchange(holds_core_, on) != on) display_.keep_core_awake(on);
}

void FramePacing::on_swap_completed() {
  if (is_aot_active() || was_enabled_.has_value()) display_update_.trigger();
}

void FramePacing::on_wake_up_time() {
  schedule_swaps();
  display_update_.trigger();
}

void FramePacing::on_host_asleep() {
  if (display_.is_asleep()) {
    // The host may have cancelled frames or changed settings after it had disabled the display.
    schedule_swaps();
    if (has_pending_settings_) schedule_wake_up_frame();
  }
  display_update_.trigger();
}

void FramePacing::on_host_awake() {
  restore_display();
  keep_core_awake(false);  // while the host is awake, the host itself keeps the core awake
}

// Enables or disables the display, as the host has left it. A display that is only on for a frame is disabled after this
// frame: on_swap_completed() leads to another call of this function.
void FramePacing::restore_display() {
  if (!was_enabled_ || (!*was_enabled_ && is_in_use())) return;
  const bool on = *std::exchange(was_enabled_, std::nullopt);
  if (display_.is_enabled() != on) display_.set_enabled(on);
}

// A panel that refreshes itself only receives its brightness and other settings when its link starts again.
void FramePacing::schedule_wake_up_frame() {
  constexpr u32 kAFrameOrTwo = 32 * kMillisecond;
  wake_up_.arm(kAFrameOrTwo);
  display_update_.trigger();
}

void FramePacing::submit_wake_up_frame() {
  if (is_aot_active() && is_next_frame_after_pause()) {
    static_cast<void>(display_.submit_internal_swap(kWakeUpForPresentation));
    display_.swap_begin_gated();
  }
  display_update_.trigger();
}

// Called when the brightness has changed. If the next frame is due much later, creates an additional one.
void FramePacing::on_property_set(RuntimeProperty) {
  if (!is_aot_active() || !is_next_frame_after_pause()) return;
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
