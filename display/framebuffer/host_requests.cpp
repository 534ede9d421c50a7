// Figures that the host's driver keeps here or asks for, and the picture that is shown when nobody has one.
#include "display/framebuffer/gexpo.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/publications.h"
#include "kernel/time/timer.h"

bool Gexpo::get_refresh_timing(FrameTiming* timing, bool fixed_rate) const {
  constexpr u64 kSecond = 1'000'000'000, kSixtieth = 0x444'4444, kTwentyFourth = 0xAAA'AAAA;
  const auto ticks = [](u64 fraction) { return _ksq_timer_us_to_ticks((fraction * kSecond >> 32) / 1000); };
  const u64 longest = fixed_rate ? kSixtieth : kTwentyFourth;
  if (timing) *timing = {kSixtieth, ticks(kSixtieth), longest, ticks(longest), 0, 0};
  return true;
}

void Gexpo::get_display_size(Out<u32> width, Out<u32> height) const {
  if (width.to) *width.to = width_;
  if (height.to) *height.to = height_;
}

GXVStatus Gexpo::get_scaled_size(ScaledSize* size) const {
  u32 divisor = 0;
  if (call_host(driver_calls::scale_divisor, Out<u32>{&divisor}) != HostCode()) return GXV_UNSUPPORTED;
  if (!divisor) return GXV_NOT_FOUND;
  const auto scaled = [&](u32 length) { return static_cast<float>(length) / static_cast<float>(divisor); };
  if (size) *size = {scaled(height_), scaled(width_)};
  return GXV_OK;
}

bool Gexpo::setDisplayRefreshProperties() {
  constexpr const char* kNames[] = {"displayMinRefreshInterval", "displayMinRefreshIntervalMachTime",
                                    "displayMaxRefreshInterval", "displayMaxRefreshIntervalMachTime",
                                    "displayRefreshStep",        "displayRefreshStepMachTime"};
  FrameTiming timing;
  if (!get_refresh_timing(&timing, has_fixed_rate)) {
    log_error("%s: get_timing_attributes_gated failed\n", __func__);
    return false;
  }
  const auto shown = make<OSDictionary>();
  for (u32 i = 0; i < timing.size(); ++i)
    shown->setObject(kNames[i], OSNumber::withNumber(static_cast<u32>(timing[i]), 64));
  publish_named_os_dictionary("GXVDisplayRefresh", shown.get());
  return true;
}

GXVStatus Gexpo::get_client_value(u32* value) const {
  if (value) *value = client_value_;
  return GXV_OK;
}

// The host's calls have room for four, whatever they say.
GXVStatus Gexpo::set_parameters(u32 id, const std::array<u64, 4>& values, u32 count) {
  return count <= values.size() ? set_parameter(id, std::span(values).first(count)) : GXV_INVALID;
}

bool Gexpo::set_default_picture(const HostSurface* surface, double, u64 address) {
  if (!set_default_surface(surface)) return false;
  default_address_ = address;
  return true;
}
bool Gexpo::set_default_surface(const HostSurface* surface) {
  return set_default_framebuffer(surface ? make<GXV::Surface>(*surface) : nullptr) == GXV_OK;
}
