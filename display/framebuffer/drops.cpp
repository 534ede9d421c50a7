// Drops swaps that will not be shown.
#include "display/framebuffer/gexpo.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

using GXV::SwapRequest;

bool Gexpo::drop_noop_swap() {
  SwapRequest* const first = swap_queue_.first();
  if (!boot_options_.drops_noop_swaps || holds_noop_swaps || !first || !first->is_ready()) return false;
  if (displayed_data().swap_changes_display(*first)) return false;
  complete_queued_swap(*first, true);
  return true;
}

void Gexpo::drop_obsolete_swaps() {
  u32 frame = 0;
  while (SwapRequest* const request = swap_queue_.find_obsolete_swap(frame)) {
    trace(TraceCode::swap_obsolete, +request->swap.swap_id, frame, +request->swap.intent);
    complete_queued_swap(*request, false);
  }
}

// Completes all waiting swaps. The host may submit other swaps while it is notified, so an empty swap marks the end of
// the swaps to be completed.
GXVStatus Gexpo::flush_swaps() {
  if (!presenter_.pending() && swap_queue_.is_empty()) return GXV_OK;
  const Ref<SwapRequest> marker = make_empty_swap(kHostFrame);
  marker->swap.wants_no_report = 1;
  swap_queue_.append(marker);
  while (swap_queue_.find(marker->swap.swap_id)) {
    if (!presenter_.surface_complete(false))
      presenter_.complete_without_frame(swap_queue_.remove(*swap_queue_.first()), false);
    if (link_calls_allowed) call_host(driver_calls::swap_flushed, SwapFlushRecord{});
  }
  return GXV_OK;
}
