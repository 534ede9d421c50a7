#include "display/framebuffer/swap_presenter.h"

#include "display/framebuffer/swap_trace.h"
#include "display/library/log.h"
#include "display/library/trace.h"

namespace GXV {

void SwapPresenter::restart(u32 hardware_frame_number) {
  frames_.restart(hardware_frame_number);
  last_frame_ = hardware_frame_number;
}

void SwapPresenter::begin(Ref<SwapRequest> next) {
  pending_ = std::move(next);
  history_.update_swap_record(*pending_, kBegun);
  program_pipe_gated();
}

void SwapPresenter::complete_queued_swap(Ref<SwapRequest> next, bool is_shown) {
  pending_ = std::move(next);
  history_.update_swap_record(*pending_, kRetired);
  surface_complete(is_shown);
}

Ref<SwapRequest> SwapPresenter::complete_without_frame(Ref<SwapRequest> next, bool is_shown) {
  pending_ = std::move(next);
  history_.update_swap_record(*pending_, kProgrammed);
  add_frame_record();
  return surface_complete(is_shown);
}

Ref<SwapRequest> SwapPresenter::remove_unprogrammed_swap() {
  return is_pending_swap_programmed() ? nullptr : std::exchange(pending_, nullptr);
}

FrameRecord& SwapPresenter::add_frame_record() {
  FrameRecord& frame = frames_.add(*pending_, display_.requested_frame_counter_mask());
  pending_->frame_index = frame.frame_index;
  return frame;
}

// Programs the frame of the pending swap. If this fails, it is tried again. After several failures the frame is given
// up, so that other frames can follow.
void SwapPresenter::program_pipe_gated() {
  constexpr u32 kMaxFailures = 3;
  SwapRequest& request = *pending_;
  FrameRecord& frame = add_frame_record();
  trace(TraceCode::frame_started, +request.swap.swap_id, request.frame_index,
        +request.swap.presentation_time);
  if (const GXVStatus status = display_.program_swap(request, request.frame_index, frame.planes);
      status != GXV_OK) {
    log_error("GXV %s: Program swap failed (%X)\n", __func__, status);
    display_.mark_all_registers_dirty();
    if (++request.failures == kMaxFailures)
      surface_complete(false);
    else
      frames_.drop_last_frame();
    display_.on_ready_for_next_swap();
    return;
  }
  history_.update_swap_record(request, kProgrammed);
  is_overdue_ = false;
  lost_frame_.arm(kTimeout);
}

// Completes the swap whose frame was displayed. The end of a frame is reported repeatedly until another frame follows.
// Frames that were given up are ignored.
Ref<SwapRequest> SwapPresenter::frame_done(u32 frame) {
  const bool is_new = std::exchange(last_frame_, frame) != frame;
  return is_new && is_pending_swap_programmed() && pending_->frame_index == frame ? surface_complete(true)
                                                                                  : nullptr;
}

// A frame is only given up after a second timeout. A thread may have held the gate since the frame was programmed, for
// example while it waited for a slow answer of the host. Then the report of the frame is handled after the first one.
void SwapPresenter::on_frame_timeout() {
  if (!is_pending_swap_programmed()) return;
  if (!std::exchange(is_overdue_, true) || display_.is_discarding_frames()) {
    lost_frame_.arm(kTimeout);
    return;
  }
  log_error("GXV %s: frame %u of swap %u is lost\n", "give_up_frame", pending_->frame_index,
            +pending_->swap.swap_id);
  display_.mark_all_registers_dirty();
  surface_complete(false);
  display_.on_ready_for_next_swap();
}

Ref<SwapRequest> SwapPresenter::surface_complete(bool is_shown) {
  const TracedScope traced(TraceCode::swap_completion_begin, pending_ ? pending_->swap.swap_id : 0, is_shown);
  if (!pending_) return nullptr;
  lost_frame_.cancel();
  const SwapInfos infos = notify_swap_done_gated();
  const Ref<SwapRequest> request = std::exchange(pending_, nullptr);
  is_shown = is_shown && request->swap.intent != kFrameForIdleCache;
  trace_completion(*request, displayed);
  history_.update_swap_record(*request, is_shown ? kShown : kDropped);
  if (is_shown) {
    displayed.apply_swap(*request);
  } else {
    request->is_cancelled = true;
    request->layers = {};
  }
  display_.after_swap_complete(*request, is_shown, infos);
  return request;
}

SwapInfos SwapPresenter::notify_swap_done_gated() {
  SwapInfos infos;
  const u32 swap_id = pending_->swap.swap_id;
  const auto report = [&](const FrameRecord& frame) {
    if (infos.size() == SwapCompletion::kMaxInfoBlobs) {
      log_error("GXV %s: exhausted SwapInfoBlobV2 count (%u)\n", "notify_swap_done_gated",
                SwapCompletion::kMaxInfoBlobs);
      return;
    }
    if (frame.swap_id != swap_id)
      log_error("GXV %s: frame notify missed for swapID %d\n", "notify_swap_done_gated", +frame.swap_id);
    display_.fill_swap_info(infos.emplace_back(SwapInfoBlobV2{.frame = frame, .is_valid = true}),
                            frame.swap_id == swap_id);
  };
  if (pending_->stage != kRetired)
    frames_.pop_until(swap_id, report);
  else if (const u32 counters = display_.requested_frame_counter_mask();
           counters && pending_->swap.intent == kHostFrame)
    report(FrameRing::init_frame_record(*pending_, counters));
  return infos;
}

}  // namespace GXV
