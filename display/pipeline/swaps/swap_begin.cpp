// Decides when the next swap begins, and handles the end of a swap's frame (display/framebuffer/swap_presenter.h).
#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/pipeline/unified_pipeline.h"

using GXV::SwapRequest;

// Returns whether a frame can be shown now. Writes the missing conditions to the trace, one bit for each.
bool UnifiedPipeline::can_begin_swap() const {
  u32 missing = 0, count = 0;
  const auto require = [&](bool condition) { missing |= u32{!condition} << count++; };
  require(power_.level() != 0);
  require(has_timings());
  require(timings_enabled_);
  require(!power_.is_changing());
  require(lighting_.is_panel_light_steady());
  require(pipe_.accepts_frames());
  require(video_->is_link_ready());
  if (missing) trace(TraceCode::frames_blocked, missing);
  return !missing;
}

// Begins the next swap if no other swap is being shown and the swap is due.
void UnifiedPipeline::swap_begin_gated() {
  if (!pipe_.run_modes().change_mode_gated()) return;
  refresh_digital_out_mode();
  if (pipe_.is_headless) {
    retire_next_swap();
    return;
  }
  if (!can_begin_swap()) return;
  if (presenter_.pending()) {
    if (!presenter_.is_pending_swap_programmed()) presenter_.program_pipe_gated();
    return;
  }
  drop_obsolete_swaps();
  drop_noop_swap();
  swap_queue_.drop_superseded_swaps();
  swap_queue_.purge_cancelled_swaps();
  if (boot_options_.drops_obsolete_swaps) swap_queue_.drop_late_swaps();
  if (!swap_queue_.is_empty()) pipe_.call_host_before_frame();
  // While the host served these calls, it may have begun another swap, or switched the display off, or off and on.
  if (presenter_.pending() || !can_begin_swap()) return;
  if (!swap_queue_.is_empty() && is_next_swap_ready())
    begin_next_swap();
  else
    pacing_.on_no_frame_ready();
}

// Without a display, the host's swaps are completed without being shown.
void UnifiedPipeline::retire_next_swap() {
  SwapRequest* const next = swap_queue_.first();
  if (!next || presenter_.pending()) return;
  complete_queued_swap(*next, true);
  signal_swap_begin();
}

void UnifiedPipeline::begin_next_swap() {
  constexpr u32 kDefault = 1, kFast = 2;
  pacing_.on_frame_started();
  SwapRequest& next = *swap_queue_.first();
  if (next.swap.intent == kFrameForIdleCache) {
    complete_queued_swap(next, false);
    signal_swap_begin();
    return;
  }
  if (boosts_performance_) static_cast<void>(set_perf_boost(kFast, 1, 0));
  presenter_.begin(swap_queue_.remove(next));
  if (boosts_performance_) static_cast<void>(set_perf_boost(kDefault, 1, 0));
}

bool UnifiedPipeline::is_next_swap_ready() {
  constexpr u32 kMaxChecks = 3600;
  const SwapRequest& next = *swap_queue_.first();
  if (!GXV::SwapQueue::is_due(next, waits_for_presentation_times())) {
    trace(TraceCode::swap_not_due, +next.swap.swap_id, +next.swap.presentation_time);
    pacing_.delay_swap_begin(next.swap.presentation_time);
    return false;
  }
  if (next.is_ready()) {
    not_ready_checks_ = 0;
    return true;
  }
  if (++not_ready_checks_ == kMaxChecks) {
    log_error("GXV %s: swap was not completed after %d checks\n", "next_is_ready", kMaxChecks);
    not_ready_checks_ = 0;
  }
  return false;
}

// --- Functions that the swap presenter needs from the pipe -----------------------------------------------------------

// A swap may update only a part of the panel. If new settings must be applied, if the panel has just started, or if the
// displayed content is not the one that the host expected, the whole panel is updated instead.
GXVStatus UnifiedPipeline::program_swap(SwapRequest& request, u32 frame_index, u8 (&planes)[4]) {
  const bool has_pending_settings = pacing_.consume_pending_settings();
  if (request.swap.has_active_region &&
      (has_pending_settings || is_panel_empty_ || !displayed_data().is_base_of_request(request)))
    request.swap.has_active_region = 0;
  return pipe_.program_swap(request, frame_index, planes);
}

// Called when a frame could not be programmed or was lost. The end of such a frame is never reported, so the register
// engine's command is released here, by frame_done(). The next frame writes all registers again.
void UnifiedPipeline::mark_all_registers_dirty() {
  pipe_.run_modes().frame_done();
  pipe_.mark_all_registers_dirty();
  pacing_.on_frame_failed();
}

void UnifiedPipeline::after_swap_complete(SwapRequest& request, bool is_shown, const GXV::SwapInfos& infos) {
  const u32 intent = request.swap.intent;
  if (intent == kHostFrame || intent == kBlankFrame) {
    last_shown_swap_id_ = request.swap.swap_id;
    share_state_with_host();
  }
  if (reporters_)
    for (const SwapInfoBlobV2& info : infos)
      if (!info.frame.is_left_out_of_histogram) reporters_->swap_done(info.frame.shown_time);
  report_completed_swap(request, is_shown, infos);
  pacing_.on_swap_completed();
}

// --- When a frame is displayed ---------------------------------------------------------------------------------------

// Measures how long the last frame was displayed. In normal mode, the display's controller repeats a frame until the
// next one is due, so a swap counts as several frames of length `frame_period`.
void UnifiedPipeline::measure_frame_duration(u64 now) {
  FrameTiming timing;
  const bool repeats = pipe_.run_modes().is_normal() && pipe_.run_modes().fill_frame_periods(&timing);
  frames_.frame_period = repeats ? timing[1] : 0;
  frames_.frame_duration = now - pacing_.last_frame_time();
}

void UnifiedPipeline::frame_done_gated(u32 frame_id) {
  const u64 now = _ksq_timebase_now();
  measure_frame_duration(now);
  pacing_.frame_done(now);
  if (reporters_) reporters_->frame_done(now);
  if (const Ref<SwapRequest> request = presenter_.frame_done(frame_id)) on_swap_shown(*request);
  if (!has_timings()) return;
  swap_begin_gated();
  // If the display was switched off during the last frame, the change is completed now.
  if (!presenter_.pending() && !power_.level())
    static_cast<void>(power_.set_display_state_gated({.only_if_changed = false}));
}

// Makes the programmed registers take effect. In normal mode this requires a complete new frame, because the display's
// controller accepts nothing else.
void UnifiedPipeline::flush_stream() {
  if (pipe_.run_modes().is_normal())
    request_kpe();
  else if (has_timings())
    pipe_.swap_flush_stream(*make<GXV::SwapRequest>());
}

void UnifiedPipeline::count_as_shown(const SwapRequest& request) {
  const u32 id = request.swap.swap_id;
  if (request.swap.intent == kSettingsFrame) {
    ++settings_frame_count_;
    if (reporters_) reporters_->set_settings_frame_count(settings_frame_count_);
  }
  pipe_.on_swap_shown(id);
  pacing_.on_frame_shown(id);
  if (is_panel_empty_) return;
  lighting_.on_frame_shown();
  if (video_->is_link_ready()) pipe_.brightness().release();
}

void UnifiedPipeline::on_swap_shown(const SwapRequest& request) {
  is_panel_empty_ = false;
  count_as_shown(request);
}

// --- Swaps that are not shown ----------------------------------------------------------------------------------------

// Gives up the frames that the display's controller has received, and completes all waiting swaps without showing them.
void UnifiedPipeline::emergency_shutdown_gated() {
  if (pipe_.run_modes().is_outside_normal_mode()) return;
  pipe_.run_modes().stop_ctrl_cpu();
  presenter_.surface_complete(false);
  flush_queued_swaps_gated();
  // The controller has not started the frames that were given up, so the hardware has not counted them. The next frame
  // continues from the hardware's frame number.
  presenter_.restart(pipe_.restart_frame_index());
  log_error("%s: finished!\n", __func__);
}

// Completes queued swaps without showing them, because the display is off.
void UnifiedPipeline::flush_queued_swaps_gated() {
  requeue_pending_swap();
  while (!presenter_.pending()) {
    SwapRequest* const next = next_swap_to_flush();
    if (!next) return;
    presenter_.complete_without_frame(swap_queue_.remove(*next), false);
  }
}

// In always-on mode, swaps with a presentation time stay in the queue. While the host is asleep, all swaps stay there,
// because the firmware itself switches the display off between two frames.
SwapRequest* UnifiedPipeline::next_swap_to_flush() const {
  if (!power_.is_asleep()) return swap_queue_.first();
  if (is_aot_active()) return nullptr;
  for (SwapRequest& request : swap_queue_)
    if (!request.swap.presentation_time || request.swap.is_immediate) return &request;
  return nullptr;
}

// Returns the current swap to the queue if it has not reached the pipe yet.
void UnifiedPipeline::requeue_pending_swap() {
  if (const Ref<SwapRequest> request = presenter_.remove_unprogrammed_swap()) swap_queue_.prepend(request);
}
