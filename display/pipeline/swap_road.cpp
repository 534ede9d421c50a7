// The road of a swap: from the queue into the pipe, and out of it when its frame is on the glass.
#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/pipeline/unified_pipeline.h"

using GXV::SwapRequest;

namespace {
constexpr u32 kFramePatience = 250'000;  // microseconds; a frame's time may be 50 ms ahead
}  // namespace

// Whoever wonders why nothing is shown, finds in the trace what is missing: a bit for each.
bool UnifiedPipeline::can_begin() const {
  const bool conditions[] = {
      power_level_ != 0,     has_timings_,         timings_enabled_,       served_ticket_ == last_ticket_,
      lighting_.is_steady(), pipe_.takes_frames(), video_->is_link_ready()};
  u32 missing = 0;
  for (u32 i = 0; i < std::size(conditions); ++i) missing |= u32{!conditions[i]} << i;
  if (missing) trace(0x3180'0134, missing);
  return !missing;
}

// At most one swap is on its way; the next one begins when it is complete.
void UnifiedPipeline::swap_begin_gated() {
  if (!pipe_.run_modes().change_gated()) return;
  refresh_digital_out_mode();
  if (pipe_.is_headless) return retire_next();
  if (!can_begin()) return;
  if (pending_swap_) {
    if (pending_swap_->stage != GXV::kProgrammed) program_pipe_gated();
    return;
  }
  drop_obsolete_swaps();
  drop_noop_swap();
  swap_queue_.drop_superseded_swaps();
  swap_queue_.purge_cancelled_swaps();
  if (switches_.drops_obsolete_swaps) swap_queue_.drop_late_swaps();
  // The host has been told of each, and may have begun a swap itself.
  if (!swap_queue_.is_empty() && !pending_swap_ && next_is_ready()) begin_next();
}

// Pictures go nowhere, but the host's swaps go on.
void UnifiedPipeline::retire_next() {
  SwapRequest* const next = swap_queue_.first();
  if (!next || pending_swap_) return;
  complete_queued_swap(*next, true);
  signal_swap_begin();
}

void UnifiedPipeline::begin_next() {
  constexpr u32 kUsual = 1, kFast = 2;
  if (!aot_enabled()) pipe_.release_activity_hold(GXV::UPPipe::kNearFrames);
  SwapRequest& next = *swap_queue_.first();
  if (next.swap.intent == kIdleCache) {
    complete_queued_swap(next, false);
    return signal_swap_begin();
  }
  pending_swap_ = swap_queue_.take(next);
  history_.update_swap_record(next, GXV::kBegun);
  if (boosts_performance_) static_cast<void>(set_perf_boost(kFast, 1, 0));
  program_pipe_gated();
  if (boosts_performance_) static_cast<void>(set_perf_boost(kUsual, 1, 0));
}

bool UnifiedPipeline::next_is_ready() {
  constexpr u32 kPatience = 3600;
  const SwapRequest& next = *swap_queue_.first();
  if (!GXV::SwapQueue::is_due(next, stays_on_)) {
    trace(0x3180'0130, +next.swap.swap_id, +next.swap.presentation_time);
    delay_swap_begin(next.swap.presentation_time);
    return false;
  }
  if (next.is_ready()) {
    not_ready_checks_ = 0;
    return true;
  }
  if (++not_ready_checks_ == kPatience) {
    log_error("GXV %s: swap was not completed after %d checks\n", __func__, kPatience);
    not_ready_checks_ = 0;
  }
  return false;
}

FrameRecord& UnifiedPipeline::note_frame(SwapRequest& request) {
  FrameRecord& frame = frames_programmed_.add(request, is_aot_active() ? 0 : pipe_.counter_mask());
  request.frame_index = frame.frame_index;
  return frame;
}

// A frame that cannot be programmed is tried again, and then given up: the next one must have its turn.
void UnifiedPipeline::program_pipe_gated() {
  constexpr u32 kMostFailures = 3;
  SwapRequest& request = *pending_swap_;
  FrameRecord& frame = note_frame(request);
  trace(0x3180'013C, +request.swap.swap_id, request.frame_index, +request.swap.presentation_time);
  const u32 before = std::exchange(current_frame_, request.frame_index);
  if (const GXVStatus status = pipe_.program_swap(request, current_frame_, frame.planes); status != GXV_OK) {
    log_error("GXV %s: Program swap failed (%X)\n", __func__, status);
    current_frame_ = before;
    pipe_.require_full_program();
    if (++request.failures == kMostFailures) surface_complete(false);
    return signal_swap_begin();
  }
  history_.update_swap_record(request, GXV::kProgrammed);
  frame_kick_.cancel();
  lost_frame_.arm(kFramePatience);
}

// Whoever makes the frames has lost one. The next one relies on nothing that it was to bring. A change of the run mode gives
// up what it waits for by itself.
void UnifiedPipeline::give_up_frame() {
  if (!pending_swap_ || pending_swap_->stage != GXV::kProgrammed) return;
  if (pipe_.run_modes().run_mode_change_pending()) return lost_frame_.arm(kFramePatience);
  log_error("GXV %s: frame %u of swap %u is lost\n", __func__, pending_swap_->frame_index,
            +pending_swap_->swap.swap_id);
  pipe_.require_full_program();
  surface_complete(false);
  signal_swap_begin();
}

// While the display's controller repeats frames by itself, a swap stands for as many as have passed.
void UnifiedPipeline::count_frames(u64 now) {
  FrameTiming timing;
  const bool repeats = pipe_.run_modes().is_normal() && pipe_.run_modes().fill_frame_periods(&timing);
  frames_.frame_period = repeats ? timing[1] : 0;
  frames_.frame_duration = now - last_frame_time_;
}

void UnifiedPipeline::frame_done_gated(u32 frame_id) {
  const u64 now = _ksq_timebase_now();
  count_frames(now);
  last_frame_time_ = now;
  if (reporters_) reporters_->frame_done(now);
  const bool is_new = std::exchange(last_frame_, frame_id) != frame_id;
  if (is_new && pending_swap_ && pending_swap_->frame_index == frame_id) swap_complete_gated();
  if (!has_timings_) return;
  swap_begin_gated();
  // Switching off has waited for the last frame.
  if (!pending_swap_ && !power_level_) static_cast<void>(set_display_state_gated({.only_if_changed = false}));
}

// The display's controller only takes whole frames.
void UnifiedPipeline::flush_stream() {
  if (pipe_.run_modes().is_normal())
    request_kpe();
  else if (has_timings_)
    pipe_.swap_flush_stream(*make<GXV::SwapRequest>());
}

void UnifiedPipeline::publish_shown_swap(u32 swap_id) {
  shown_swap_ = swap_id;
  share_state();
}

void UnifiedPipeline::swap_complete_gated() {
  if (!pending_swap_ || pending_swap_->stage != GXV::kProgrammed) return;
  lost_frame_.cancel();
  const u32 id = pending_swap_->swap.swap_id;
  if (pending_swap_->swap.intent == kFrameKick) {
    ++kicked_frames_;
    if (reporters_) reporters_->set_kicked_frames(kicked_frames_);
  }
  surface_complete(true);
  pipe_.swap_shown(id);
  if (is_aot_active() && id == near_swap_ && !wake_up_.is_armed()) rest_until_next_frame();
  if (id == near_swap_) pipe_.release_activity_hold(GXV::UPPipe::kNearFrames);
  pipe_.release_activity_hold(GXV::UPPipe::kBrightness);
  if (is_beside_pause(id)) schedule_presentation_wakeup(true);
  lighting_.frame_shown();
}

u32 UnifiedPipeline::notify_swap_done_gated(u32 swap_id, std::span<SwapInfoBlobV2> infos) {
  u32 count = 0;
  const auto report = [&](const FrameRecord& frame) {
    if (count == infos.size()) {
      log_error("GXV %s: exhausted SwapInfoBlobV2 count (%u)\n", "notify_swap_done_gated", count);
      return;
    }
    if (frame.swap_id != swap_id)
      log_error("GXV %s: frame notify missed for swapID %d\n", "notify_swap_done_gated", +frame.swap_id);
    SwapInfoBlobV2& info = infos[count++] = {.frame = frame, .is_valid = true};
    pipe_.fill_swap_info(info, frame.swap_id == swap_id);
    if (reporters_ && !frame.is_left_out_of_histogram) reporters_->swap_done(info.frame.shown_time);
  };
  if (pending_swap_->stage != GXV::kRetired)
    frames_programmed_.take_until(swap_id, report);
  else if (const u32 counters = pipe_.counter_mask(); counters && pending_swap_->swap.intent == kFrame)
    report(GXV::FrameRing::record(*pending_swap_, counters));
  return count;
}

// Frames that the controller has are given up, and so is whatever waits for them.
void UnifiedPipeline::emergency_shutdown_gated() {
  if (pipe_.run_modes().is_not_normal()) return;
  pipe_.run_modes().stop_ctrl_cpu();
  if (pending_swap_) surface_complete(false);
  flush_queued_swaps_gated();
  log_error("%s: finished!\n", __func__);
}

// While the display is off, swaps are over without having been shown.
void UnifiedPipeline::flush_queued_swaps_gated() {
  if (pending_swap_ && pending_swap_->stage != GXV::kProgrammed)
    swap_queue_.prepend(std::exchange(pending_swap_, nullptr));
  while (SwapRequest* const next = pending_swap_ ? nullptr : swap_queue_.first()) {
    pending_swap_ = swap_queue_.take(*next);
    note_frame(*pending_swap_);
    surface_complete(false);
  }
}
