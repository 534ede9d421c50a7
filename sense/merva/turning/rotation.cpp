#include "sense/merva/turning/rotation.h"

#include <algorithm>
#include <cstdlib>

#include "sense/merva/sensor/rate.h"

namespace {
constexpr s32 kPatternPeriod = 65536, kStepAngle = kPatternPeriod / 4;

// Returns a weighted mean. `weight` is the share of `now` in 1/256.
constexpr s32 weighted_mean(s32 before, s32 now, s32 weight) {
  return before * (256 - weight) / 256 + now * weight / 256;
}
}  // namespace

s16 merva_arctangent(s32 in_phase, s32 quadrature) {
  if (!in_phase && !quadrature) return 0;
  const s32 height = std::abs(quadrature);
  const bool is_left = in_phase < 0;
  const s64 difference = is_left ? in_phase + height : in_phase - height;
  const s32 ratio = static_cast<s32>(difference * 256 / (is_left ? height - in_phase : in_phase + height));
  const s32 cubic = ratio * 2047 / 256 * ratio / 256 * ratio / 256;
  const s32 angle = cubic + ratio * 10239 / -256 + (is_left ? 0x6000 : 0x2000);
  return static_cast<s16>(quadrature < 0 ? -angle : angle);
}

void MervaRotation::update(const u16 (&signal)[kMervaPixelCount], const u16 (&baseline)[kMervaPixelCount],
                           bool is_low_rate) {
  constexpr s32 kCosine[kMervaPixelCount] = {2048, 1448, 0, -1448, -2048, -1448, 0, 1448};
  constexpr s32 kDefaultWrap = 32638, kLowRateWrap = 50000;
  s16 light[kMervaPixelCount];
  for (u32 i = 0; i < kMervaPixelCount; ++i) light[i] = static_cast<s16>(signal[i] - baseline[i]);
  const auto [least, largest] = std::ranges::minmax(light);
  least_ = static_cast<s16>(weighted_mean(least_, least, 26));
  largest_ = static_cast<s16>(weighted_mean(largest_, largest, 26));
  const s32 middle = (largest_ - least_) / 2 + least_;

  s32 in_phase = 0, quadrature = 0;
  for (u32 i = 0; i < kMervaPixelCount; ++i) {
    const s32 centred = static_cast<s16>(light[i] - middle);
    in_phase += kCosine[i] * centred;
    // The cosine, shifted by six pixels, is the sine.
    quadrature += kCosine[(i + 6) % kMervaPixelCount] * centred;
  }
  in_phase_ = in_phase_ / 2 + in_phase / 2;
  quadrature_ = quadrature_ / 2 + quadrature / 2;

  const s16 angle = merva_arctangent(in_phase_, quadrature_);
  s32 moved = angle - angle_;
  angle_ = angle;
  if (std::abs(moved) > (is_low_rate ? kLowRateWrap : kDefaultWrap))
    moved -= moved > 0 ? kPatternPeriod : -kPatternPeriod;
  phase_ += moved;
  const s32 steps = phase_ / kStepAngle;
  phase_ -= steps * kStepAngle;
  step_ = static_cast<s16>(steps);
  speed_ = is_low_rate ? moved : static_cast<s16>(weighted_mean(speed_, moved, 76));
}

std::optional<u32> MervaRotation::suggested_frame_rate(u32 rate) {
  constexpr s32 kSlow = 7280, kFast = 10923;
  constexpr u32 kSlowFrames = 5;
  const s32 speed = std::abs(speed_);
  if (speed <= kSlow && ++slow_frames_ < kSlowFrames) return std::nullopt;
  slow_frames_ = 0;
  if (speed >= kFast) return std::min(rate, kMervaTurningFrameRateIndex) + 1;
  if (speed > kSlow) return std::nullopt;
  return std::max(rate - 1, kMervaDefaultFrameRateIndex);
}
