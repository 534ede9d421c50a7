// Swaps that are over without their turn.
#include "display/framebuffer/gexpo.h"
#include "display/library/trace.h"

using GXV::SwapRequest;

bool Gexpo::drop_noop_swap() {
  SwapRequest* const first = swap_queue_.first();
  if (!switches_.drops_noop_swaps || holds_noop_swaps || !first || !first->is_ready()) return false;
  if (displayed().would_change(*first)) return false;
  complete_queued_swap(*first, true);
  return true;
}

void Gexpo::drop_obsolete_swaps() {
  u32 frame = 0;
  while (SwapRequest* const request = swap_queue_.find_obsolete_swap(frame)) {
    trace(0x3180'011C, +request->swap.swap_id, frame, +request->swap.intent);
    complete_queued_swap(*request, false);
  }
}
