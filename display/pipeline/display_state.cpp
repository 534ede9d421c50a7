// The display goes on and off. Whoever wants another state says so, and the rest follows: power, timings, what is to be
// seen. Sequences take their turns, and no swap begins meanwhile.
#include <algorithm>

#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/pipeline/power_sequence.h"
#include "display/protocol/driver_calls.h"
#include "display/service/power_gates.h"

GXVStatus UnifiedPipeline::set_display_state_gated(const DisplayStateRequest& request) {
  if (handles_power_) force_display_state(request);
  return GXV_OK;
}

void UnifiedPipeline::force_display_state(const DisplayStateRequest& request) {
  const PowerSequence sequence(*this);
  change_display_state(request);
}

// Whoever changes the display's power waits for his turn. No swap begins meanwhile.
void UnifiedPipeline::queue_power_state_change() {
  const u32 ticket = ++last_ticket_;
  while (served_ticket_ + 1 != ticket) workloop.commandSleep(&served_ticket_);
}
void UnifiedPipeline::end_power_sequence() {
  ++served_ticket_;
  UPWorkloop::commandWakeup(&served_ticket_);
  signal_swap_begin();
}

// A display that can be unplugged has timings only while its link is there.
bool UnifiedPipeline::can_use_link() const {
  return !pipe_.is_external_link || (uses_link_ && video_->is_plugged());
}

// A frame that the controller has lost never ends.
void UnifiedPipeline::await_pending_swap() {
  constexpr u32 kPatience = 2'000'000;  // microseconds
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kPatience);
  while (pending_swap_ && _ksq_timebase_now() < end) workloop.commandSleep(&swap_queue_, end);
  if (pending_swap_ && pipe_.run_modes().is_normal())
    static_cast<void>(pipe_.run_modes().leave_lost_frames(GXV::RunMode::automatic));
  settle_pending_swap();
}

void UnifiedPipeline::change_display_state(const DisplayStateRequest& request) {
  if (request.waits_for_idle) await_pending_swap();

  const u32 enabled = request.enabled.value_or(display_state_),
            powered = request.powered.value_or(power_level_);
  const bool is_new = enabled != display_state_ || powered != power_level_;
  if (!is_new && request.only_if_changed) return;
  display_state_ = enabled;
  power_level_ = powered;
  if (!powered) static_cast<void>(properties().set(GXV::RuntimeProperty::enableAOT, false));

  const bool has_timings = enabled && (pending_swap_ || powered) && can_use_link(),
             is_visible = has_timings && powered;
  const bool had_timings = has_timings_, was_visible = std::exchange(is_visible_, is_visible);
  if (had_timings && !has_timings && stays_on_) {
    is_idle_always_on_ = true;
    setup_aot_watcher();
    video_->set_always_on(true);
    schedule_presentation_wakeup(false);
  }
  if (was_visible && !is_visible) {
    pipe_.stop_frame_output();
    if (!is_idle_always_on_) lighting_.turn_off();
    video_->enter_low_power();
  }
  if (has_timings && !had_timings) start_timings();
  if (!has_timings && had_timings) stop_timings();
  if (is_visible && !was_visible) {
    lighting_.turn_on(video_->power_on());
    pipe_.resume_frame_output();
  }
  if (has_timings && std::exchange(is_idle_always_on_, false)) video_->set_always_on(false);
  if (is_visible && !was_visible) link_ready_gated(false);
  if (link_calls_allowed && !is_aot_active() && (has_timings != had_timings || is_visible != was_visible))
    call_host(driver_calls::display_state, has_timings, is_visible);
}

void UnifiedPipeline::start_timings() {
  has_timings_ = true;
  share_state();
  set_device_power(true);
  if (!is_idle_always_on_ && link_calls_allowed) call_host(driver_calls::display_power, true);
  if (!is_idle_always_on_) flush_queued_swaps_gated();
  start_pipe();
}

void UnifiedPipeline::start_pipe() {
  is_pipe_on_ = pipe_.did_power_on();
  if (!is_pipe_on_) log_error("%s: did power on failed\n", __func__);
  frames_programmed_.restart(pipe_.hardware_frame());
  current_frame_ = last_frame_ = pipe_.hardware_frame();
  if (video_->is_link_ready()) start_frames();
  pipe_.timing_block().write_control(0);
}

void UnifiedPipeline::start_frames() {
  update_display_temperature();
  enable_timings_gated(true);
}

// The next frame brings back what was on the glass.
void UnifiedPipeline::reset_display_gated() {
  settle_pending_swap();
  enable_timings_gated(false);
  pipe_.will_power_off();
  pipe_.reset_hardware();
  start_pipe();
  request_kpe();
}

void UnifiedPipeline::stop_timings() {
  settle_pending_swap();
  if (timings_enabled_ && !is_idle_always_on_) show_blank_frame();
  enable_timings_gated(false);
  pipe_.will_power_off();
  has_timings_ = is_pipe_on_ = false;
  share_state();
  if (!is_idle_always_on_) flush_queued_swaps_gated();
  video_->did_power_off(is_changing_mode_);
  if (!is_idle_always_on_ && !switches_.keeps_host_power && link_calls_allowed)
    call_host(driver_calls::display_power, false);
  set_device_power(false);
}

// What was on the glass is given back, and nothing is taken for shown when the display comes back.
void UnifiedPipeline::show_blank_frame() {
  pending_swap_ = make_empty_swap(kBlankFrame);
  history_.update_swap_record(*pending_swap_, GXV::kProgrammed);
  note_frame(*pending_swap_);
  swap_complete_gated();
}

// One that is on its way to the glass gets there, if the pipe still works.
void UnifiedPipeline::settle_pending_swap() {
  constexpr u32 kTries = 10, kPause = 10'000;  // microseconds
  if (!pending_swap_) return;
  if (pending_swap_->stage != GXV::kProgrammed)
    return swap_queue_.prepend(std::exchange(pending_swap_, nullptr));
  for (u32 i = 0; pending_swap_ && !pipe_.is_idle(); ++i) {
    if (i == kTries) {
      log_error("GXV %s: display pipe stalled?", "clear_up_pending_swap_gated");
      break;
    }
    workloop.commandSleep(&swap_queue_, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kPause));
  }
  swap_complete_gated();
}

void UnifiedPipeline::enable_timings_gated(bool on) {
  timings_enabled_ = on;
  if (pipe_.set_timing_enabled(on))
    history_.create_swap_record(nullptr, on ? GXV::kTimingsOn : GXV::kTimingsOff);
  if (on && pending_swap_ && pending_swap_->stage != GXV::kProgrammed) program_pipe_gated();
}

void UnifiedPipeline::set_device_power(bool on) {
  if (std::exchange(has_device_power_, on) == on) return;
  if (set_display_power_gates(on) != IoStatus::ok) return log_error("GXV: Device power %d failed\n", on);
  if (!on && !is_idle_always_on_) lighting_.lost_power();
}
