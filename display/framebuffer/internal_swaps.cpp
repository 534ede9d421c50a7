// Swaps that the firmware creates itself: the default picture, and frames that only apply new settings.
#include "display/framebuffer/gexpo.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

using GXV::SwapRequest;

GXVStatus Gexpo::submit_internal_swap(u32 intent, u64 time, bool has_times) {
  if (intent >= kSwapIntentCount) return GXV_INVALID;
  if (!is_ready_) return GXV_NOT_READY;
  if (intent == kShowDefaultPicture) {
    if (!link_calls_allowed || !call_host(driver_calls::has_default_framebuffer)) return GXV_UNSUPPORTED;
  } else if (!GXV::SwapQueue::intent_shows_frame(intent)) {
    // No extra frame is needed if the next one begins soon, because it applies the new settings, too.
    const bool is_programming = presenter_.pending() && !presenter_.is_pending_swap_programmed();
    if (is_programming || swap_queue_.is_next_due(has_times)) return GXV_OK;
  }
  u32 swap_id;
  if (swap_start(&swap_id, nullptr) != GXV_OK) return GXV_NO_MEMORY;
  GXVSwap swap{.presentation_time = time, .swap_id = swap_id, .intent = intent};
  if (intent == kShowDefaultPicture || intent == kShowSecondDefaultPicture) {
    swap.enabled = swap.completed = ~0u;
    default_swap_id_ = swap_id;
  }
  GXV::Surfaces surfaces;
  Submission more;
  if (const Ref<GXV::Surface> picture = default_framebuffer_; picture && intent == kShowDefaultPicture) {
    surfaces[0] = picture;
    more.addresses[0] = default_address_;
    swap.surface_ids[0] = picture->id;
    swap.source[0] = {0, 0, picture->width, picture->height};
    swap.destination[0] = {0, 0, width_, height_};
  }
  const GXVStatus status = swap_submit(swap, surfaces, more, nullptr);
  if (status != GXV_OK) static_cast<void>(cancel_temp_swap(swap_id));
  return status;
}

Ref<SwapRequest> Gexpo::make_empty_swap(u32 intent) {
  const Ref<SwapRequest> request = swap_queue_.started().remove(*swap_queue_.start_swap(0));
  request->swap.enabled = request->swap.completed = ~0u;
  request->swap.intent = intent;
  return request;
}

GXVStatus Gexpo::set_default_framebuffer(Ref<GXV::Surface> surface) {
  default_framebuffer_ = std::move(surface);
  return default_framebuffer_ ? GXV_OK : GXV_NOT_FOUND;
}

// Requests a framebuffer for the default picture. The host describes it during this call or later.
GXVStatus Gexpo::reset_default_swaps() {
  if (!width_ || !height_ || !link_calls_allowed) return GXV_OK;
  if (call_host(driver_calls::alloc_default_framebuffer, width_, height_)) return GXV_OK;
  default_framebuffer_ = nullptr;
  return GXV_NO_MEMORY;
}
