// Turns the host's swap record into a request in the queue.
#include <algorithm>
#include <bit>

#include "display/framebuffer/gexpo.h"
#include "display/framebuffer/swap_trace.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/memory/memory.h"
#include "display/protocol/driver_calls.h"

using GXV::Layer;
using GXV::SwapRequest;

GXVStatus Gexpo::swap_start(u32* swap_id, const SwapClient* context) {
  const u32 id = swap_queue_.start_swap(context ? context->value : 0)->swap.swap_id;
  if (swap_id) *swap_id = id;
  trace(TraceCode::swap_started, id);
  return GXV_OK;
}

GXVStatus Gexpo::swap_submit_pyx(const GXVSwap* swap, const HostSurface* layer0, const HostSurface* layer1,
                                 const HostSurface* layer2, const HostSurface* layer3,
                                 const GXV::LayerAddresses& addresses, bool sets_fraction, double fraction,
                                 u32 options, Out<bool> completed) {
  constexpr u32 kFullScreen = 1;
  if (!swap) return GXV_INVALID;
  const HostSurface* const described[] = {layer0, layer1, layer2, layer3};
  GXV::Surfaces surfaces;
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (described[i]) surfaces[i] = make<GXV::Surface>(*described[i]);
  Submission submission{.addresses = addresses, .is_full_screen = (options & kFullScreen) != 0};
  if (sets_fraction) submission.fraction = fraction;
  return swap_submit(*swap, surfaces, submission, completed.to);
}

GXVStatus Gexpo::swap_submit(const GXVSwap& swap, const GXV::Surfaces& surfaces, const Submission& submission,
                             bool* completed) {
  const u32 id = swap.swap_id;
  const TracedScope traced(TraceCode::swap_submission_begin, id);
  if (completed) *completed = false;
  if (submission.fraction) set_swap_fraction(*submission.fraction);
  const Ref<SwapRequest> request = workloop.runAction([&] { return claim_swap_gated(swap, id); });
  if (!request) {
    trace(TraceCode::swap_not_queued, id, +swap.enabled, +swap.completed);
    log_error(
        "%s: GXV_SWAP_SUBMIT_LOST, transaction->swapID: %d, transaction->enabled: %d, "
        "transaction->completed: %d\n",
        get_name(), id, +swap.enabled, +swap.completed);
    return GXV_ERROR;
  }
  // This needs no gate: until the request is queued, other threads can only mark its layers as ready or cancel it.
  // Neither changes the data that copy_layers() uses.
  const bool is_good = copy_layers(*request, surfaces, submission);
  if (must_drop_swap_immediately(completed != nullptr)) {
    trace(TraceCode::swap_not_queued, id, +request->swap.enabled, +request->swap.completed);
    workloop.runAction([&] { swap_queue_.started().remove(*request); });
    if (completed) *completed = true;
    return is_good ? GXV_OK : GXV_INVALID;
  }
  if (!is_good) {
    workloop.runAction([&] { swap_queue_.mark_refused(*request); });
    return GXV_INVALID;
  }
  GXV::trace_submission(*request);
  GXVStatus status = GXV_INVALID;
  if (!verify_swap(*request))
    log_error("%s: verify_swap failed for swap id: %d\n", get_name(), id);
  else
    status = workloop.runAction([&] { return verifyKeepOnScreen_gated(*request); });
  if (status != GXV_OK) {
    workloop.runAction([&] { swap_queue_.refuse_swap(*request); });
    if (boot_options_.panics_on_rejected_swap) KSQ_abort("GXV: swap rejected");
  }
  return status;
}

// Copies the host's record once and then uses only the copy, because the host may change the record at any time.
Ref<SwapRequest> Gexpo::claim_swap_gated(const GXVSwap& swap, u32 swap_id) {
  const Ref<SwapRequest> request(swap_queue_.started().find(swap_id));
  if (!request || request->submission != SwapRequest::kNotSubmitted) return nullptr;
  request->submission = SwapRequest::kSubmitted;
  const u32 signalled = request->swap.completed;
  GXVSwap& copy = request->swap = swap;
  copy.swap_id = swap_id;
  copy.completed |= signalled;
  for (u32 remaining = copy.enabled & kSwapLayerMask; remaining; remaining &= remaining - 1) {
    const int layer = std::countr_zero(remaining);
    request->base_swaps[layer] = std::exchange(last_swaps_[layer], swap_id);
  }
  const u64 now = request->submit_time = _ksq_timebase_now();
  if (copy.time_is_relative) copy.presentation_time += now;
  if (copy.is_immediate) copy.presentation_time = now;
  return request;
}

bool Gexpo::copy_layers(SwapRequest& request, const GXV::Surfaces& surfaces,
                        const Submission& submission) const {
  const GXVSwap& swap = request.swap;
  if (swap.has_parameters && swap.parameters)
    request.parameters = std::make_unique<SwapParameters>(read_host_record<SwapParameters>(swap.parameters));
  bool is_good = true;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!request.has_layer(i)) continue;
    Layer& layer = request.layers[i];
    layer = {.surface = surfaces[i],
             .address = submission.addresses[i],
             .source = swap.source[i],
             .destination = swap.destination[i],
             .rotation = swap.rotation[i] & 7,
             .option = swap.layer_options[i],
             .value = swap.layer_values[i],
             .region_count = std::min<u32>(swap.region_counts[i], 4),
             .edges = std::to_array(swap.edges)};
    std::copy_n(swap.regions[i], layer.region_count, layer.regions.begin());
    if (submission.is_full_screen)
      for (Rectangle* const rectangle : {&layer.source, &layer.destination}) {
        rectangle->width = width_;
        rectangle->height = height_;
      }
    if (!layer.surface) {
      if (swap.surface_ids[i]) return false;
      continue;
    }
    // A passthrough layer must be the only one, so no further layers are checked after an error.
    if (is_passthrough(layer.surface->format) && !(check_passthrough_layer(layer) && is_good)) return false;
    is_good &= check_layer(layer);
  }
  return is_good;
}

bool Gexpo::check_passthrough_layer(const Layer& layer) const {
  const Rectangle& area = layer.destination;
  const bool is_full_size = area.width == width_ && area.height == height_, has_offset = area.x || area.y;
  if (!is_full_size)
    log_error("ERROR: passthrough layers must be fullscreen: (%d, %d) != (%d, %d)\n", +area.width,
              +area.height, width_, height_);
  if (has_offset)
    log_error("ERROR: passthrough layers cannot have dest offsets: (%d, %d) != (0, 0)\n", +area.x, +area.y);
  return is_full_size && !has_offset;
}

// Returns whether the layer's source lies within its surface. The layer must have a surface.
bool Gexpo::check_layer(const Layer& layer) const {
  const Ref<GXV::Surface>& surface = layer.surface;
  const Rectangle& source = layer.source;
  if (surface.get() == default_framebuffer_.get() && !call_host(driver_calls::has_default_framebuffer)) {
    log_error("%s: trying to display default transaction when default framebuffer has not been allocated\n",
              __func__);
    return true;
  }
  if (source.x < 0) {
    log_error("%s srcRect.x (%d) less than zero\n", __func__, +source.x);
  } else if (u64{source.width} + source.x > surface->width) {
    log_error("%s Buffer width (%d) doesn't cover read region (x = %d, w = %d)\n", __func__, +surface->width,
              +source.x, +source.width);
  } else if (source.y < 0) {
    log_error("%s srcRect.y (%d) less than zero\n", __func__, +source.y);
  } else if (u64{source.height} + source.y > surface->height) {
    log_error("%s Buffer height (%d) doesn't cover read region(y = %d, h = %d)\n", __func__, +surface->height,
              +source.y, +source.height);
  } else {
    return true;
  }
  return false;
}

// Returns whether a swap is dropped instead of being queued. This is the case while the display is off. In a benchmark,
// it is also the case while other swaps are waiting, but only if the caller can be notified.
bool Gexpo::must_drop_swap_immediately(bool can_report) const {
  return !power_.is_enabled() || (can_report && is_benchmarking() && !swap_queue_.is_empty());
}

const Layer& Gexpo::layer_after_queued_swaps(const SwapRequest& request, u32 layer) const {
  if (request.has_layer(layer)) return request.layers[layer];
  if (const Layer* const queued = swap_queue_.last_queued_layer(layer)) return *queued;
  return presenter_.pending() ? layer_after_swap(*presenter_.pending(), layer)
                              : displayed_data().layer(layer);
}

GXVStatus Gexpo::check_blending_gated(const SwapRequest& request) const {
  u32 counts[3] = {}, surfaces = 0;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    const Layer& layer = layer_after_queued_swaps(request, i);
    ++counts[layer.kind()];
    surfaces += static_cast<bool>(layer.surface);
  }
  const u32 passthrough = counts[Layer::kPassthrough];
  if (passthrough && counts[Layer::kNormal])
    log_error("ERROR: passthrough layer has to be the only layer enabled\n");
  if (passthrough > 1)
    log_error("ERROR: not more than one passthrough layer allowed, given %d\n", passthrough);
  if (passthrough > 1 || (passthrough && counts[Layer::kNormal])) return GXV_INVALID;

  const GXVSwap& swap = request.swap;
  if (swap.intent != kHostFrame)
    return keeps_frame_on_screen_ && swap.enabled & kSwapLayerMask ? GXV_INVALID : GXV_OK;
  if (swap.keeps_frame_on_screen && surfaces > 1) {
    log_error("%s: cannot use flag KeepOnScreen when blending\n", __func__);
    return GXV_INVALID;
  }
  return GXV_OK;
}

GXVStatus Gexpo::verifyKeepOnScreen_gated(SwapRequest& request) {
  if (request.is_cancelled || swap_queue_.started().find(request.swap.swap_id) != &request)
    return GXV_ABORTED;
  if (const GXVStatus status = check_blending_gated(request); status != GXV_OK) return status;

  const GXVSwap& swap = request.swap;
  swap_queue_.queue_swap(request);
  trace(TraceCode::swap_queued, +swap.swap_id, +swap.enabled, +swap.completed, +swap.intent);
  trace(TraceCode::swap_not_due, +swap.swap_id, +swap.presentation_time);
  trace(TraceCode::submission_time, +swap.swap_id, request.submit_time);
  schedule_swaps();
  kick_swap_begin();
  return GXV_OK;
}
