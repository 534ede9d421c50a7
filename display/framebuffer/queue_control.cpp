// Functions with which the host controls waiting swaps: it reports that a layer is ready, cancels swaps, and waits for
// the end of a swap.
#include <algorithm>

#include "display/framebuffer/gexpo.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"

using GXV::SwapRequest;

SwapRequest* Gexpo::find_swap(u32 swap_id) const {
  if (SwapRequest* const queued = swap_queue_.find(swap_id)) return queued;
  SwapRequest* const pending = presenter_.pending();
  return pending && pending->swap.swap_id == swap_id ? pending : nullptr;
}

GXVStatus Gexpo::swap_signal(u32 swap_id, u32 layer) {
  if (layer >= kSwapLayerCount) return GXV_INVALID;
  SwapRequest* const queued = swap_queue_.find(swap_id);
  SwapRequest* const request = queued ? queued : swap_queue_.started().find(swap_id);
  if (!request) return GXV_ERROR;
  GXVSwap& swap = request->swap;
  if (queued) {
    if (!request->has_layer(layer)) {
      trace(TraceCode::layer_refused, swap_id, +swap.enabled, +swap.completed, layer);
      return GXV_INVALID;
    }
    if (swap.completed >> layer & 1)
      log_error("swap_signal on a layer that is already marked as completed\n");
  }
  swap.completed |= 1 << layer;
  trace(queued ? TraceCode::layer_ready : TraceCode::layer_ready_early, swap_id, +swap.enabled,
        +swap.completed, layer);
  if (queued) {
    const GXV::Surface* const surface = request->layers[layer].surface.get();
    trace(TraceCode::surface_ready, swap_id, layer, surface ? surface->id : 0);
    kick_swap_begin();
  }
  if (resets_fraction && swap.intent == kHostFrame) set_swap_fraction(0);
  return GXV_OK;
}

bool Gexpo::signal_surface_gated(u32 swap_id, u32 surface_id, u64 time, CallStatus result) {
  trace(TraceCode::surface_signalled_by_host, swap_id, surface_id, time, result.code);
  SwapRequest* const request = find_swap(swap_id);
  if (!request) return false;
  const auto* const layer = std::ranges::find_if(request->layers, [&](const GXV::Layer& each) {
    return each.surface && each.surface->id == surface_id;
  });
  if (host_error_to_gxv_status(result.code) == GXV_OK && layer != request->layers.end())
    return swap_signal(swap_id, static_cast<u32>(layer - request->layers.begin())) == GXV_OK;
  if (request != presenter_.pending()) {
    swap_queue_.drop_swap(*request);
    kick_swap_begin();
  }
  return false;
}

// Cancels a swap. The next swap may begin now, if the cancelled one has blocked it.
GXVStatus Gexpo::cancel_swap(u32 swap_id) {
  const GXVStatus status = swap_queue_.cancel_swap(swap_id);
  if (status == GXV_OK) kick_swap_begin();
  return status;
}

GXVStatus Gexpo::cancel_swaps_from(u64 time) {
  swap_queue_.cancel_swaps_from(time);
  kick_swap_begin();
  return GXV_OK;
}

// Drops all waiting swaps of a client. If the pipe is already processing one of them, this swap is only marked, and is
// dropped if it returns to the queue.
GXVStatus Gexpo::drop_client_swaps_gated(const SwapClient* client) {
  if (!client) return GXV_INVALID;
  swap_queue_.drop_client_swaps(client->value);
  if (SwapRequest* const pending = presenter_.pending(); pending && pending->client == client->value)
    pending->is_cancelled = true;
  kick_swap_begin();
  return GXV_OK;
}

GXVStatus Gexpo::is_surface_releasable(u32 surface_id, bool* releasable) const {
  if (!releasable) return GXV_INVALID;
  const auto shows = [&](const GXV::Layer& layer) {
    return layer.surface && layer.surface->id == surface_id;
  };
  u32 shown = 0;  // a bit for each layer that shows the surface
  for (u32 i = 0; i < kSwapLayerCount; ++i) shown |= u32{shows(displayed_data().layer(i))} << i;
  const auto replaces_it = [&](const SwapRequest& request) {
    const u32 before = shown;
    for (u32 i = 0; i < kSwapLayerCount; ++i)
      if (shows(request.layers[i]))
        shown |= 1u << i;
      else if (request.has_layer(i) && request.submission != SwapRequest::kRefused)
        shown &= ~(1u << i);
    return before && !shown;
  };
  *releasable = presenter_.pending() && replaces_it(*presenter_.pending());
  for (const GXV::SwapList* const list :
       {static_cast<const GXV::SwapList*>(&swap_queue_), &swap_queue_.started()})
    for (const SwapRequest& request : *list) *releasable = *releasable || replaces_it(request);
  *releasable = *releasable || !shown;
  return GXV_OK;
}

// Returns whether the host may wait for a swap. It must not wait while the firmware notifies it of a frame or a power
// change: no frame is completed until the host has answered, so both sides would wait for each other.
bool Gexpo::can_wait_for_swap() const {
  return power_.caller_may_wait() &&
         !(link_is_serving_nested_call() && _ksq_event_source_on_current_thread(&workloop));
}

GXVStatus Gexpo::wait_for_swap_with_limit(bool once, u32 swap_id, u32 mode, u32 milliseconds) {
  const bool must_not_wait = mode & kDoNotWait;
  mode &= ~kDoNotWait;
  if (mode == kPowerIsOn || mode == kPowerIsOff) {
    const bool is_so = (power_.level() != 0) == (mode == kPowerIsOn);
    if (is_so) return GXV_OK;
    return must_not_wait ? GXV_BUSY : GXV_INVALID;
  }
  const bool may_wait = !must_not_wait && can_wait_for_swap();
  if (holds_power && !power_.has_timings()) return GXV_NO_POWER;
  trace(TraceCode::host_wait_started, swap_id, last_shown_swap_id_, !may_wait);
  enum WaitReason : u32 { kStillQueued = 1, kNotLastShown, kNotEnded, kMustNotWait };
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(u64{milliseconds} * 1000);
  for (;;) {
    if (is_benchmarking()) return GXV_OK;
    const Ref<SwapRequest> awaited(find_swap(swap_id));
    if (awaited && awaited.get() != presenter_.pending())
      trace(TraceCode::host_wait_reason, swap_id, kStillQueued);
    if (mode == kUntilIdle) {
      if (!presenter_.pending() && swap_queue_.is_empty()) return GXV_OK;
    } else if (!awaited && (mode == kUntilEnded || swap_id != last_shown_swap_id_)) {
      trace(TraceCode::host_wait_reason, swap_id, mode == kUntilEnded ? kNotEnded : kNotLastShown);
      return GXV_OK;
    }
    if (!may_wait) {
      trace(TraceCode::host_wait_reason, swap_id, kMustNotWait);
      return GXV_BUSY;
    }
    if (awaited && awaited->is_cancelled) return GXV_ABORTED;
    if (!milliseconds)
      workloop.commandSleep(&swap_queue_);
    else if (_ksq_timebase_now() >= end)
      return GXV_TIMED_OUT;
    else
      static_cast<void>(workloop.commandSleep(&swap_queue_, end));
    if (is_stopping_ || link_driver_lost || once) return GXV_ABORTED;
  }
}
