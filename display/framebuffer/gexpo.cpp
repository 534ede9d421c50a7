#include "display/framebuffer/gexpo.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/host_calls.h"

using GXV::SwapRequest;

GXVStatus Gexpo::swap_start(u32* swap_id, const ClientContext*) {
  if (++last_swap_id_ == 0) ++last_swap_id_;
  auto request = make<SwapRequest>();
  request->swap.swap_id = last_swap_id_;
  if (swap_id) *swap_id = last_swap_id_;
  temp_queue_.append(std::move(request));
  return GXV_OK;
}

GXVStatus Gexpo::swap_submit_pyx(const GXVSwap* swap, const HostSurface* layer0, const HostSurface* layer1,
                                 const HostSurface* layer2, const HostSurface* layer3,
                                 const std::array<u64, kSwapLayers>& addresses, bool, double, u32,
                                 Out<bool> completed) {
  if (!swap) return GXV_INVALID;
  if (completed.to) *completed.to = false;
  const u32 id = swap->swap_id;
  const Ref<SwapRequest> request = workloop.runAction([&] {
    SwapRequest* const started = temp_queue_.find(id);
    if (!started || started->is_submitted) return Ref<SwapRequest>();
    started->is_submitted = true;
    const u32 signalled = started->swap.completed;
    started->swap = *swap;  // which the host may still change; from here on, the copy counts
    started->swap.swap_id = id;
    started->swap.completed |= signalled;
    return Ref(started);
  });
  if (!request) {
    log_error("GXV_SWAP_SUBMIT_LOST, transaction->swapID: %u", id);
    return GXV_ERROR;
  }

  // Until it is queued, others do no more than signal its layers.
  const HostSurface* const surfaces[] = {layer0, layer1, layer2, layer3};
  for (u32 i = 0; i < kSwapLayers; ++i)
    if (request->has(i))
      request->layers[i] = {surfaces[i] ? make<GXV::Surface>(*surfaces[i]) : nullptr, addresses[i],
                            request->swap.source[i], request->swap.destination[i],
                            request->swap.rotation[i] & 7};
  const bool is_good = check_layers(*request) && verify_swap(*request);
  return workloop.runAction([&] {
    const Ref<SwapRequest> taken = temp_queue_.take(*request);
    if (!is_good) return GXV_INVALID;
    if (is_on_) return queue_swap_gated(*request);
    if (completed.to) *completed.to = true;
    return GXV_OK;
  });
}

bool Gexpo::check_layers(const SwapRequest& request) const {
  for (u32 i = 0; i < kSwapLayers; ++i) {
    if (!request.has(i)) continue;
    const auto& [surface, address, source, destination, rotation] = request.layers[i];
    if (!surface) {
      if (request.swap.surface_ids[i]) return false;
      continue;
    }
    const auto covers = [](s32 start, u32 size, u32 whole) {
      return start >= 0 && u64{size} + start <= whole;
    };
    if (!covers(source.x, source.width, surface->width) ||
        !covers(source.y, source.height, surface->height)) {
      log_error("Buffer (%u x %u) doesn't cover read region (x = %d, y = %d, w = %u, h = %u)",
                +surface->width, +surface->height, +source.x, +source.y, +source.width, +source.height);
      return false;
    }
  }
  return true;
}

GXVStatus Gexpo::queue_swap_gated(SwapRequest& request) {
  constexpr u32 kWaitingIntents = 1 << 0 | 1 << 2 | 1 << 9 | 1 << 12 | 1 << 13;  // the others go first
  const bool waits = request.swap.intent < 32 && kWaitingIntents >> request.swap.intent & 1;
  request.stage = SwapRequest::queued;
  if (waits && !request.swap.goes_first)
    swap_queue_.append(Ref(&request));
  else
    swap_queue_.prepend(Ref(&request));
  kick_swap_begin();
  return GXV_OK;
}

GXVStatus Gexpo::swap_signal(u32 swap_id, u32 layer) {
  if (layer >= kSwapLayers) return GXV_INVALID;
  SwapRequest* const queued = swap_queue_.find(swap_id);
  if (queued && !queued->has(layer)) return GXV_INVALID;
  SwapRequest* const request = queued ? queued : temp_queue_.find(swap_id);
  if (!request) return GXV_ERROR;
  request->swap.completed |= 1 << layer;
  if (queued) kick_swap_begin();
  return GXV_OK;
}

void Gexpo::submit_internal_swap(u32 intent) {
  u32 swap_id;
  if (swap_start(&swap_id, nullptr) != GXV_OK) return;
  const Ref<SwapRequest> request = temp_queue_.take(*temp_queue_.find(swap_id));
  request->swap.intent = intent;
  if (const GXVStatus status = queue_swap_gated(*request); status != GXV_OK)
    log_error("GXV submit_internal_swap: intent %u failed (%X)", intent, status);
}

void Gexpo::surface_complete(bool is_shown) {
  if (!pending_swap_) return;
  const Ref<SwapRequest> request = std::exchange(pending_swap_, {});
  UPWorkloop::commandWakeup(&pending_swap_);
  request->stage = is_shown ? SwapRequest::shown : SwapRequest::given_up;
  if (is_shown)
    for (u32 i = 0; i < kSwapLayers; ++i)
      if (request->has(i)) displayed_[i] = std::move(request->layers[i]);
  const bool is_the_hosts = request->swap.intent == 0 || request->swap.intent == 8;
  if (!link_calls_allowed || !is_the_hosts || request->swap.wants_no_report) return;
  done_ = {.swap_id = request->swap.swap_id, .is_shown = is_shown};
  call_host(driver_calls::swap_done, done_);
}
