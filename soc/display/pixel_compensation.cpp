#include "soc/display/pixel_compensation.h"

#include <algorithm>

#include "soc/display/colour_registers.h"

namespace soc {
namespace {
enum Register : u64 {
  kStatus = 0xB0008,
  kDimming = 0xB001C,
  kGain = 0xB0020,
  kMaxGain = 0xB0024,
  kAppliedDimming = 0xB0030,
  kTransition = 0xB0034,
  kReset = 0xB0118,
  kCurve = 0xB0400
};
constexpr float kGainScale = 0x1p12f, kCurveScale = 0x1p18f;
constexpr u32 kCurveEntryCount = 225;
constexpr CurveKnot kCurveKnots[] = {{0, 0},          {32, 1.0f / 64}, {64, 1.0f / 32}, {96, 1.0f / 16},
                                     {128, 1.0f / 8}, {160, 1.0f / 4}, {192, 1.0f / 2}, {224, 1}};

float max_component(const Light& light) { return std::ranges::max(light); }
}  // namespace

void PixelCompensation::on_register_written(u64 offset) {
  if (offset == kReset && !is_stuck) registers_.set(kReset, 0);  // the model finishes a reset immediately
}

void PixelCompensation::apply(Image<Light>& picture, bool is_partial) {
  constexpr u32 kHasCurve = 1 << 3;
  if (!is_on()) return;
  dim_backlight(picture, is_partial);
  if (registers_.get(kControlRegister) & kHasCurve) apply_curve(picture);
}

// Reduces the backlight for dark pictures, and makes the pixels brighter by the same factor.
void PixelCompensation::dim_backlight(Image<Light>& picture, bool is_partial) {
  const float max = static_cast<float>(registers_.get(kMaxGain)) / kGainScale;
  if (max <= 1) {
    saved_ = 1;
    return;
  }
  if (!is_partial) {
    float peak = 1 / max;
    for (const Light& light : picture.pixels) peak = std::max(peak, max_component(light));
    saved_ = std::max(1 / peak, 1.0f);
  }
  for (Light& light : picture.pixels)
    for (float& each : light) each *= saved_;
}

void PixelCompensation::apply_curve(Image<Light>& picture) const {
  std::vector<float> entries;
  for (u32 i = 0; i < 3 * kCurveEntryCount; ++i)  // all three colours use the same curve
    entries.push_back(static_cast<float>(registers_.get(kCurve + 4 * (i % kCurveEntryCount))) / kCurveScale);
  const CurveTables curve(std::move(entries), kCurveKnots);
  Light before{};
  float gain = 1;
  for (Light& light : picture.pixels) {
    // Neighbouring pixels often have the same colour.
    if (light != before) {
      before = light;
      const float peak = std::min(max_component(light), 1.0f);
      gain = peak > 0 ? curve({peak, peak, peak})[0] / peak : 1;
    }
    for (float& each : light) each *= gain;
  }
}

bool PixelCompensation::end_frame() {
  const bool on = is_on();
  registers_.set(kStatus, on);
  registers_.set(kTransition, 1);
  const u64 before = registers_.get(kAppliedDimming);
  const u64 now = on ? static_cast<u64>(static_cast<float>(registers_.get(kDimming)) / saved_) : before;
  registers_.set(kAppliedDimming, now);
  return now != before;
}

float pixel_gain(const RegisterStorage& registers) {
  return registers.get(0xB0004) & 1 ? static_cast<float>(registers.get(kGain)) / kGainScale : 1;
}

}  // namespace soc
