#include "display/framebuffer/display_power.h"

#include <utility>

#include "display/link/link.h"

namespace GXV {

GXVStatus DisplayPower::set_display_state_gated(const DisplayStateRequest& request) {
  if (!controls_power) return GXV_OK;
  if (caller_may_wait())
    force_display_state(request);
  else
    merge_request(request);
  return GXV_OK;
}

bool DisplayPower::caller_may_wait() const { return !is_changing() || !link_is_serving_nested_call(); }

// Stores a request until the current change is complete. If another request is already stored, both are merged, and the
// newer values replace the older ones.
void DisplayPower::merge_request(const DisplayStateRequest& request) {
  if (!pending_request_) pending_request_ = request;
  if (request.enabled) pending_request_->enabled = request.enabled;
  if (request.powered) pending_request_->powered = request.powered;
  pending_request_->only_if_changed &= request.only_if_changed;
}

void DisplayPower::force_display_state(const DisplayStateRequest& request) {
  const PowerSequence sequence(*this);
  change_display_state(request);
}

void DisplayPower::queue_power_state_change() {
  const u32 ticket = ++last_ticket_;
  while (served_ticket_ + 1 != ticket) workloop_.commandSleep(&served_ticket_);
}
void DisplayPower::end_power_sequence() {
  while (pending_request_) change_display_state(*std::exchange(pending_request_, std::nullopt));
  ++served_ticket_;
  UPWorkloop::commandWakeup(&served_ticket_);
  display_.on_ready_for_next_swap();
}

void DisplayPower::change_display_state(const DisplayStateRequest& request) {
  if (request.waits_for_idle) display_.await_pending_swap();

  const u32 enabled = request.enabled.value_or(enabled_), level = request.powered.value_or(level_);
  const bool is_new = enabled != enabled_ || level != level_;
  if (!is_new && request.only_if_changed) return;
  // A panel that refreshes itself keeps its picture until a command makes it dark. The command can only be sent while
  // the timings run.
  if (is_asleep() && level_ && !level) change_display_state({.enabled = 1, .waits_for_idle = false});
  enabled_ = enabled;
  level_ = level;
  if (!level) display_.end_frame_pacing();

  const bool has_timings = enabled && (level || display_.is_swap_pending()) && display_.can_use_link(),
             is_visible = has_timings && level;
  const bool had_timings = this->has_timings(), was_visible = state_ == State::visible;
  if (had_timings && !has_timings && display_.aot_enabled()) {
    state_ = State::going_to_sleep;
    display_.set_asleep(true);
  }
  if (was_visible && !is_visible) display_.blank_panel();
  if (has_timings && !had_timings) {
    state_ = is_asleep() ? State::waking : State::blank;
    display_.start_timing_generator();
  }
  if (!has_timings && had_timings) {
    display_.stop_timing_generator();
    state_ = is_asleep() ? State::asleep : State::off;
    display_.on_timing_generator_stopped();
  }
  if (is_visible && !was_visible) display_.unblank_panel();
  if (has_timings) {
    const bool was_asleep = is_asleep();
    state_ = is_visible ? State::visible : State::blank;
    if (was_asleep) display_.set_asleep(false);
  }
  if (is_visible && !was_visible) display_.on_light_up_allowed();
  if (has_timings != had_timings || is_visible != was_visible)
    display_.on_display_state_changed(has_timings, is_visible);
}

}  // namespace GXV
