#include <memory>

#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

bool BootDisplay::covers_display(const GXVSwap& swap) const {
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (swap.enabled >> i & 1 && !records_.value(swap.surface_ids[i])) return false;
  return true;
}

// Submits a swap. From then on, the framebuffer keeps the surfaces as long as necessary. If the swap is refused, its
// identifier is cancelled and can't be used again.
GXVStatus BootDisplay::submit(GXVSwap& swap) {
  GXV::Surfaces surfaces;
  Gexpo::Submission more;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!(swap.enabled >> i & 1)) continue;
    surfaces[i] = records_.find(swap.surface_ids[i]);
    more.addresses[i] = records_.value(swap.surface_ids[i]).value_or(0);
  }
  const GXVStatus status = framebuffer_.swap_submit(swap, surfaces, more, nullptr);
  if (status != GXV_OK) static_cast<void>(framebuffer_.cancel_temp_swap(swap.swap_id));
  for (const auto& surface : surfaces)
    if (surface) records_.remove(*surface);
  return status == GXV_OK ? GXV_OK : GXV_ERROR;
}

void BootDisplay::remove_layer(u32 slot) {
  constexpr u32 kNoSurface = ~0u;
  swap_.enabled &= ~(1u << slot);
  if (const auto surface = records_.find(swap_.surface_ids[slot])) records_.remove(*surface);
  swap_.surface_ids[slot] = kNoSurface;
}

GXVStatus BootDisplay::surface_set(const BootSurface& shown) {
  const auto surface = records_.create();
  const BootRectangle whole{shown.width, shown.height, 0, 0};
  const BootLayer layer{.surface = shown, .source = whole, .destination = whole};
  const auto place = std::make_unique<GXVSwap>();  // too large for the stack
  GXVSwap& swap = *place;
  u32 id = 0;
  if (const auto last = preset(); last && last->value) {
    swap.change_markers[3] = true;
    swap.preset = *last->value;
  }
  GXVStatus status = fill_swap_layer(records_, layer, swap, *surface);
  if (status == GXV_OK && !covers_display(swap)) status = GXV_ERROR;
  if (status == GXV_OK && framebuffer_.swap_start(&id, nullptr) != GXV_OK) {
    log_error("GXV: Swap_start error in Ignix\n");
    status = GXV_ERROR;
  }
  if (status != GXV_OK) {
    records_.remove(*surface);
    return status;
  }
  swap.swap_id = id;
  status = submit(swap);
  if (status != GXV_OK) log_error("GXV: Swap_submit error in Ignix\n");
  return status;
}

GXVStatus BootDisplay::pyx_swap_begin_set(BootSwapStartAnswer& answer) {
  if (has_swap_) return GXV_ERROR;
  swap_ = {};
  u32 id;
  if (const GXVStatus status = framebuffer_.swap_start(&id, nullptr); status != GXV_OK) return status;
  answer.swap_id = swap_.swap_id = id;
  has_swap_ = true;
  return GXV_OK;
}

GXVStatus BootDisplay::pyx_swap_layer_set(const BootLayer& layer) {
  if (!has_swap_ || layer.index >= kBootLayerCount) return GXV_ERROR;
  const u32 slot = boot_layer_slot(layer.index);
  if (swap_.enabled >> slot & 1) remove_layer(slot);
  const auto surface = records_.create();
  if (fill_swap_layer(records_, layer, swap_, *surface) == GXV_OK) return GXV_OK;
  records_.remove(*surface);
  // Enabling the layer without a surface makes pyx_swap_end_set() fail until the boot loader has sent this layer again.
  swap_.enabled |= 1 << slot;
  return GXV_ERROR;
}

GXVStatus BootDisplay::pyx_swap_timestamp_set(const BootSwapTime& time) {
  if (!has_swap_) return GXV_ERROR;
  swap_.presentation_time = time.ticks;
  return GXV_OK;
}

GXVStatus BootDisplay::pyx_swap_end_set(const BootSwapEnd&) {
  if (!has_swap_ || !covers_display(swap_)) return GXV_ERROR;
  has_swap_ = false;
  return submit(swap_);
}

GXVStatus BootDisplay::pyx_swap_wait_set(const BootSwapWait& wait) {
  return framebuffer_.wait_for_swap_with_limit(false, wait.swap_id, wait.mode, wait.milliseconds);
}
