// What need not be shown any more when the next swap begins.
#include "display/framebuffer/gexpo.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

using GXV::SwapRequest;

namespace {
constexpr u32 kKeptIntent = 2;
}  // namespace

bool Gexpo::is_frame(u32 intent) {
  constexpr u32 kFrames = 1 << 0 | 1 << 3 | 1 << 5 | 1 << 6 | 1 << 7 | 1 << 8 | 1 << 9 | 1 << 10 | 1 << 12 |
                          1 << 13 | 1 << 16 | 1 << 17 | 1 << 18 | 1 << 21 | 1 << 22;
  return intent < 32 && kFrames >> intent & 1;
}

// The host is told of each, and may change the queue meanwhile.
template <typename Condition>
void Gexpo::drop_queued_swaps(GXV::SwapStage stage, const Ref<SwapRequest>& end, Condition condition) {
  const auto next = [&]() -> SwapRequest* {
    for (SwapRequest& request : swap_queue_) {
      if (&request == end.get()) break;
      if (condition(request)) return &request;
    }
    return nullptr;
  };
  while (SwapRequest* const request = end && end->is_cancelled ? nullptr : next())
    drop_swap(swap_queue_, *request, stage);
}

bool Gexpo::drop_superseded_swaps() {
  const Ref<SwapRequest> last(swap_queue_.last());
  if (!last) return false;
  bool has_surface = false;
  for (u32 i = 0; i < kSwapLayers; ++i) has_surface |= last->has(i) && last->layers[i].surface;
  if (has_surface && last->is_ready())
    drop_queued_swaps(GXV::kSuperseded, last,
                      [](const SwapRequest& request) { return request.swap.is_immediate; });
  return pending_swap_ && last->swap.is_immediate;
}

GXVStatus Gexpo::purge_cancelled_swaps() {
  drop_queued_swaps(GXV::kDropped, nullptr, [](const SwapRequest& request) { return request.is_cancelled; });
  return swap_queue_.is_empty() ? GXV_NO_RESOURCES : GXV_OK;
}

GXVStatus Gexpo::drop_late_swaps() {
  if (!switches_.drops_obsolete_swaps) return GXV_OK;
  if (swap_queue_.is_empty()) return GXV_INVALID;
  const u64 now = _ksq_timebase_now(), margin = _ksq_timer_us_to_ticks(8000);
  const auto is_late = [&](const SwapRequest& request) {
    const u64 time = request.swap.presentation_time;
    return time && time + margin < now;
  };
  const auto state_of_first = [&] {
    return swap_queue_.first()->swap.presentation_time > now + margin ? GXV_NOT_READY : GXV_OK;
  };
  if (swap_queue_.first() == swap_queue_.last()) return GXV_OK;
  if (!is_late(*swap_queue_.first())) return state_of_first();
  const SwapRequest* in_time = swap_queue_.first();
  while (in_time != swap_queue_.last() && is_late(*in_time)) in_time = swap_queue_.after(*in_time);
  drop_queued_swaps(GXV::kDropped, const_cast<SwapRequest*>(in_time),
                    [](const SwapRequest& request) { return request.swap.is_droppable; });
  UPWorkloop::commandWakeup(&swap_queue_);
  return swap_queue_.is_empty() ? GXV_INVALID : state_of_first();
}

void Gexpo::complete_queued_swap(SwapRequest& request, bool is_shown) {
  history_.update_swap_record(request, GXV::kRetired);
  pending_swap_ = swap_queue_.take(request);
  surface_complete(is_shown);
}

bool Gexpo::drop_noop_swap() {
  SwapRequest* const first = swap_queue_.first();
  if (!switches_.drops_noop_swaps || holds_noop_swaps || !first || !first->is_ready()) return false;
  if (is_replaying() || displayed_.would_change(*first)) return false;
  complete_queued_swap(*first, true);
  return true;
}

void Gexpo::drop_obsolete_swaps() {
  constexpr u64 kTwoFrames = 33'333;  // microseconds
  u32 frame = 0;
  const auto next = [&]() -> SwapRequest* {  // before a frame that is soon due
    SwapRequest* obsolete = nullptr;
    for (SwapRequest& request : swap_queue_) {
      if (is_frame(request.swap.intent)) {
        frame = request.swap.swap_id;
        const u64 soon = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTwoFrames);
        return request.swap.presentation_time < soon ? obsolete : nullptr;
      }
      if (!obsolete && request.swap.intent != kKeptIntent) obsolete = &request;
    }
    return nullptr;
  };
  while (SwapRequest* const request = next()) {
    trace(0x3180'011C, +request->swap.swap_id, frame, +request->swap.intent);
    complete_queued_swap(*request, false);
  }
}

GXVStatus Gexpo::flush_swaps() {
  if (!pending_swap_ && swap_queue_.is_empty()) return GXV_OK;
  swap_queue_.append(make_empty_swap(kFrame));
  const Ref<SwapRequest> marker(swap_queue_.last());
  while (!marker->is_cancelled) {
    if (!pending_swap_) {
      SwapRequest* const first = swap_queue_.first();
      if (!first) break;
      pending_swap_ = swap_queue_.take(*first);
      history_.update_swap_record(*pending_swap_, GXV::kProgrammed);
    }
    surface_complete(false);
    if (link_calls_allowed) call_host(driver_calls::swap_flushed, flush_record_);
  }
  return GXV_OK;
}
