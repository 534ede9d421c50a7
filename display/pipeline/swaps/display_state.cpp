// The steps that switch the display on and off (display_power.h).
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/power/power_gates.h"
#include "display/protocol/driver_calls.h"

// Returns whether the display's timings may run. For an external display, they may only run while its link is ready.
bool UnifiedPipeline::can_use_link() const { return !pipe_.is_external_link || external_.has_link(); }

void UnifiedPipeline::update_power_for_link(bool has_started_power_change) {
  constexpr DisplayStateRequest kAsItIs{.only_if_changed = false};
  if (has_started_power_change)
    power_.change_display_state(kAsItIs);
  else
    static_cast<void>(power_.set_display_state_gated(kAsItIs));
}

// Waits for the current swap. If the display's controller has lost the swap's frame, the swap would never end, so the
// frame is given up.
void UnifiedPipeline::await_pending_swap() {
  constexpr u32 kTimeout = 2'000'000;  // longest wait for the current swap, in microseconds
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTimeout);
  while (presenter_.pending() && _ksq_timebase_now() < end) workloop.commandSleep(&swap_queue_, end);
  if (presenter_.pending() && pipe_.run_modes().is_normal())
    static_cast<void>(pipe_.run_modes().reset_and_set_mode(GXV::RunMode::automatic));
  clear_up_pending_swap_gated();
}

void UnifiedPipeline::set_asleep(bool on) {
  if (on) pacing_.stop();
  video_->set_always_on(on);
}

void UnifiedPipeline::blank_panel() {
  pipe_.stop_frame_output();
  if (!power_.is_asleep()) lighting_.turn_off();
  video_->enter_low_power();
}

void UnifiedPipeline::unblank_panel() {
  lighting_.turn_on(video_->power_on());
  pipe_.resume_frame_output();
}

void UnifiedPipeline::on_display_state_changed(bool has_timings, bool is_visible) {
  if (link_calls_allowed && !is_aot_active())
    call_host(driver_calls::publish_two_flags, has_timings, is_visible);
}

void UnifiedPipeline::start_timing_generator() {
  share_state_with_host();
  set_device_power(true);
  if (!power_.is_asleep()) {
    if (link_calls_allowed) call_host(driver_calls::notify_host_value, true);
    pipe_.brightness().did_power_on();
  }
  start_pipe();
}

void UnifiedPipeline::start_pipe() {
  is_pipe_on_ = pipe_.did_power_on();
  if (!is_pipe_on_) log_error("%s: did power on failed\n", __func__);
  presenter_.restart(pipe_.restart_frame_index());
  if (video_->is_link_ready()) start_frame_output();
  pipe_.timing_block().write_control(0);
}

void UnifiedPipeline::start_frame_output() {
  if (!pipe_.stream.has_power) return;  // the display's power domain could not be switched on
  update_display_temperature();
  enable_timings_gated(true);
}

// Resets the display. The next frame shows the previous content again.
void UnifiedPipeline::reset_display_gated() {
  clear_up_pending_swap_gated();
  enable_timings_gated(false);
  pipe_.will_power_off();
  pipe_.reset_hardware();
  start_pipe();
  request_kpe();
}

void UnifiedPipeline::stop_timing_generator() {
  clear_up_pending_swap_gated();
  if (timings_enabled_ && !power_.is_asleep()) show_blank_frame();
  enable_timings_gated(false);
  pipe_.will_power_off();
  is_pipe_on_ = false;
  pipe_.brightness().will_power_off();
}

void UnifiedPipeline::on_timing_generator_stopped() {
  share_state_with_host();
  flush_queued_swaps_gated();
  video_->did_power_off(external_.is_changing_mode());
  if (!power_.is_asleep() && !boot_options_.suppresses_power_off_report && link_calls_allowed)
    call_host(driver_calls::notify_host_value, false);
  set_device_power(false);
}

// Completes an empty swap, which releases the displayed surfaces, so that nothing counts as displayed when the display
// is switched on again.
void UnifiedPipeline::show_blank_frame() {
  on_swap_shown(*presenter_.complete_without_frame(make_empty_swap(kBlankFrame), true));
}

// Completes the current swap. If the pipe has already received the swap's frame, first waits until the frame is
// displayed, unless the pipe no longer works. The panel may not have received the frame that is completed here, so a
// panel without a picture stays dark until the next frame.
void UnifiedPipeline::clear_up_pending_swap_gated() {
  constexpr u32 kTries = 10, kPause = 10'000;  // the pause is in microseconds
  requeue_pending_swap();
  for (u32 i = 0; presenter_.pending() && !pipe_.is_idle(); ++i) {
    if (i == kTries) {
      log_error("GXV %s: display pipe stalled?", __func__);
      break;
    }
    workloop.commandSleep(&swap_queue_, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kPause));
  }
  if (!presenter_.is_pending_swap_programmed()) return;
  count_as_shown(*presenter_.surface_complete(true));
}

void UnifiedPipeline::enable_timings_gated(bool on) {
  timings_enabled_ = on;
  if (!on) pipe_.run_modes().prepare_to_stop_timing_generator();
  if (pipe_.set_timing_enabled(on))
    history_.create_swap_record(nullptr, on ? GXV::kTimingGeneratorOn : GXV::kTimingGeneratorOff);
  if (!on) return;
  if (const GXVStatus status = pipe_.run_modes().enter_target_run_mode(); status != GXV_OK)
    log_error("%s: set_target_run_mode failed with 0x%x\n", __func__, status);
  if (presenter_.pending() && !presenter_.is_pending_swap_programmed()) presenter_.program_pipe_gated();
}

void UnifiedPipeline::set_device_power(bool on) {
  if (std::exchange(has_device_power_, on) == on) return;
  if (!on) {
    // If only this image has restarted, the previous run's last frame may still be running.
    pipe_.wait_until_idle();
    pipe_.stream.has_power = false;
  }
  const IoStatus status = set_display_power_gates(on);
  pipe_.stream.has_power = on && status == IoStatus::ok;
  if (status != IoStatus::ok) {
    log_error("GXV: Device power %d failed\n", on);
    return;
  }
  if (on || power_.is_asleep()) return;
  lighting_.on_power_lost();
  pipe_.brightness().hold();
  pipe_.vsh().abort_measurement();
}
