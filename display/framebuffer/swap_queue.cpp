#include "display/framebuffer/swap_queue.h"

#include "display/library/workloop.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
constexpr bool is_one_of(u32 intents, u32 intent) { return intent < 32 && intents >> intent & 1; }
}  // namespace

// --- Before a swap is queued -----------------------------------------------------------------------------------------

Ref<SwapRequest> SwapQueue::start_swap(u64 client) {
  if (++last_swap_id_ == 0) ++last_swap_id_;
  const auto request = make<SwapRequest>();
  request->swap.swap_id = last_swap_id_;
  request->client = client;
  started_.append(request);
  history_.create_swap_record(request.get(), kStarted);
  return request;
}

void SwapQueue::refuse_swap(SwapRequest& request) { cancel_and_release(started_, request, kStarted); }

void SwapQueue::mark_refused(SwapRequest& request) {
  request.submission = SwapRequest::kRefused;
  if (request.is_cancelled) cancel_started_swap(request);
}

void SwapQueue::queue_swap(SwapRequest& request) {
  // Swaps with these intents are appended to the queue. All others are moved to its front.
  constexpr u32 kWaitingIntents = 1 << 0 | 1 << 2 | 1 << 9 | 1 << 12 | 1 << 13;
  const GXVSwap& swap = request.swap;
  const Ref<SwapRequest> taken = started_.remove(request);
  if (is_one_of(kWaitingIntents, swap.intent) && !swap.goes_first)
    append(taken);
  else
    prepend(taken);
  history_.update_swap_record(request, kQueued);
}

// --- Waiting swaps ---------------------------------------------------------------------------------------------------

const Layer* SwapQueue::last_queued_layer(u32 index) const {
  for (const SwapRequest* request = last(); request; request = before(*request))
    if (request->has_layer(index)) return &request->layers[index];
  return nullptr;
}

bool SwapQueue::is_due(const SwapRequest& request, bool has_times) {
  constexpr u64 kAhead = 50'000;  // how early the pipe may receive a swap, in microseconds
  const u64 time = request.swap.presentation_time;
  return !time || !has_times || time <= _ksq_timebase_now() + _ksq_timer_us_to_ticks(kAhead);
}

bool SwapQueue::is_next_due(bool has_times) const {
  const SwapRequest* const next = first();
  return next && next->is_ready() && is_due(*next, has_times);
}

bool SwapQueue::intent_shows_frame(u32 intent) {
  constexpr u32 kFrames = 1 << 0 | 1 << 3 | 1 << 5 | 1 << 6 | 1 << 7 | 1 << 8 | 1 << 9 | 1 << 10 | 1 << 12 |
                          1 << 13 | 1 << 16 | 1 << 17 | 1 << 18 | 1 << 21 | 1 << 22;
  return is_one_of(kFrames, intent);
}

// --- Dropped swaps ---------------------------------------------------------------------------------------------------

void SwapQueue::cancel_and_release(SwapList& list, SwapRequest& request, SwapStage stage) {
  const Ref<SwapRequest> taken = list.remove(request);
  request.is_cancelled = true;
  history_.update_swap_record(request, stage);
  request.layers = {};
}

template <typename Condition>
void SwapQueue::drop_swaps(SwapStage stage, Condition condition) {
  bool has_dropped = false;
  for (SwapRequest& request : *this) {
    if (!condition(request)) continue;
    reports_.add_dropped_swap(request);
    cancel_and_release(*this, request, stage);
    has_dropped = true;
  }
  if (!has_dropped) return;
  UPWorkloop::commandWakeup(this);
  reports_.send_stored_reports();
}

void SwapQueue::drop_swap(SwapRequest& request) {
  drop_swaps(kDropped, [&](const SwapRequest& each) { return &each == &request; });
}
void SwapQueue::drop_client_swaps(u64 client) {
  drop_swaps(kDropped, [&](const SwapRequest& request) { return request.client == client; });
}
void SwapQueue::purge_cancelled_swaps() {
  drop_swaps(kDropped, [](const SwapRequest& request) { return request.is_cancelled; });
}

void SwapQueue::cancel_started_swap(SwapRequest& request) {
  if (request.submission == SwapRequest::kSubmitted)
    request.is_cancelled = true;
  else
    cancel_and_release(started_, request, kDropped);
}

GXVStatus SwapQueue::cancel_temp_swap(u32 swap_id) {
  SwapRequest* const request = started_.find(swap_id);
  if (!request) return GXV_INVALID;
  cancel_started_swap(*request);
  return GXV_OK;
}

GXVStatus SwapQueue::cancel_swap(u32 swap_id) {
  if (cancel_temp_swap(swap_id) == GXV_OK) return GXV_OK;
  SwapRequest* const request = find(swap_id);
  if (!request) return GXV_INVALID;
  drop_swap(*request);
  return GXV_OK;
}

void SwapQueue::cancel_all_started_swaps() {
  for (SwapRequest& request : started_) cancel_started_swap(request);
}

void SwapQueue::cancel_swaps_from(u64 time) {
  for (SwapRequest& request : started_)
    if (request.swap.intent == kHostFrame) cancel_started_swap(request);
  bool is_reached = false;
  drop_swaps(kDropped, [&](const SwapRequest& request) {
    is_reached |= request.swap.presentation_time >= time;
    return is_reached && request.swap.intent == kHostFrame;
  });
}

void SwapQueue::drop_superseded_swaps() {
  const SwapRequest* const newest = last();
  if (!newest || !newest->is_ready()) return;
  bool has_surface = false;
  for (u32 i = 0; i < kSwapLayerCount; ++i) has_surface |= newest->has_layer(i) && newest->layers[i].surface;
  if (!has_surface) return;
  drop_swaps(kSuperseded,
             [=](const SwapRequest& request) { return &request != newest && request.swap.is_immediate; });
}

void SwapQueue::drop_late_swaps() {
  constexpr u64 kMargin = 8000;  // a swap may be this late, in microseconds
  const u64 latest = _ksq_timebase_now() - _ksq_timer_us_to_ticks(kMargin);
  bool is_in_time = false;
  drop_swaps(kDropped, [&](const SwapRequest& request) {
    const u64 time = request.swap.presentation_time;
    is_in_time |= !time || time >= latest || &request == last();
    return !is_in_time && request.swap.is_droppable;
  });
}

SwapRequest* SwapQueue::find_obsolete_swap(u32& frame) const {
  constexpr u64 kTwoFrames = 33'333;  // in microseconds
  constexpr u32 kKeptIntent = 2;
  SwapRequest* obsolete = nullptr;
  for (SwapRequest& request : *this) {
    if (intent_shows_frame(request.swap.intent)) {
      frame = request.swap.swap_id;
      const u64 soon = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTwoFrames);
      return request.is_ready() && request.swap.presentation_time < soon ? obsolete : nullptr;
    }
    if (!obsolete && request.swap.intent != kKeptIntent) obsolete = &request;
  }
  return nullptr;
}

}  // namespace GXV
