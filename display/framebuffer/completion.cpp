// The end of a swap, shown or not.
#include "display/framebuffer/gexpo.h"
#include "display/framebuffer/swap_trace.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

using GXV::SwapRequest;

void Gexpo::surface_complete(bool displayed) {
  const TracedScope traced(0x3180'01E9, pending_swap_ ? pending_swap_->swap.swap_id : 0, displayed);
  if (!pending_swap_) return;
  const u32 id = pending_swap_->swap.swap_id;
  reports_.set_info_count(notify_swap_done_gated(id, reports_.infos()));
  // Nobody finds it pending any more, as the host may call back while it is told.
  const Ref<SwapRequest> request = std::exchange(pending_swap_, nullptr);
  end_swap(*request, displayed && request->swap.intent != kIdleCache);
  UPWorkloop::commandWakeup(&swap_queue_);
  if (wants_rest_) local_power_.trigger();
}

void Gexpo::end_swap(SwapRequest& request, bool is_shown) {
  const GXVSwap& swap = request.swap;
  GXV::trace_completion(request, displayed_);
  history_.update_swap_record(request, is_shown ? GXV::kShown : GXV::kDropped);
  if (is_shown) {
    displayed_.show(request);
    frames_.count(swap.refresh_mode, swap.refresh_value);
  } else {
    request.is_cancelled = true;
    request.layers = {};
  }
  if (swap.intent == kFrame || swap.intent == kBlankFrame) {
    last_shown_swap_id_ = swap.swap_id;
    publish_shown_swap(swap.swap_id);
  }
  if (is_shown && swap.intent == kFrame) keeps_on_screen_ = swap.keeps_on_screen != 0;
  tell_keeps_on_screen();
  reports_.completed(request, is_shown, width_, height_);
}

void Gexpo::tell_keeps_on_screen() {
  if (!link_calls_allowed || defer_swap_reports()) return;
  if (std::exchange(told_keeps_on_screen_, keeps_on_screen_) != keeps_on_screen_)
    call_host(driver_calls::keeps_on_screen, keeps_on_screen_);
}
