// Values that the host's driver stores in the framebuffer or reads from it, and the default picture.
#include "display/framebuffer/gexpo.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/publications.h"
#include "kernel/time/timer.h"

bool Gexpo::start_tarmac_gated() {
  ++start_count_;
  is_stopping_ = false;
  if (is_ready_) {
    call_host(driver_calls::connected);
    holds_noop_swaps = false;
  } else {
    log_error("%s: Driver didn't load in Ignix\n", "virtual bool Gexpo::start_tarmac_gated()");
  }
  return is_ready_;
}

void Gexpo::reset_host_settings() {
  resets_fraction = holds_power = false;
  benchmark_flags = 0;
  keeps_frame_on_screen_ = reported_keeps_frame_on_screen_ = false;
}

void Gexpo::begin_stop() {
  is_stopping_ = true;
  UPWorkloop::commandWakeup(&swap_queue_);
}

void Gexpo::get_display_size(Out<u32> width, Out<u32> height) const {
  if (width.to) *width.to = width_;
  if (height.to) *height.to = height_;
}

GXVStatus Gexpo::get_scaled_size(ScaledSize* size) const {
  u32 divisor = 0;
  if (call_host(driver_calls::get_scale_divisor, Out<u32>{&divisor}) != CallStatus()) return GXV_UNSUPPORTED;
  if (!divisor) return GXV_NOT_FOUND;
  const auto scaled = [&](u32 length) { return static_cast<float>(length) / static_cast<float>(divisor); };
  if (size) *size = {scaled(height_), scaled(width_)};
  return GXV_OK;
}

GXVStatus Gexpo::get_client_value(u32* value) const {
  if (value) *value = client_value_;
  return GXV_OK;
}

bool Gexpo::set_default_picture(const HostSurface* surface, double, u64 address) {
  if (!set_default_surface(surface)) return false;
  default_address_ = address;
  return true;
}
bool Gexpo::set_default_surface(const HostSurface* surface) {
  return set_default_framebuffer(surface ? make<GXV::Surface>(*surface) : nullptr) == GXV_OK;
}
