#include "display/ambient_light/perception.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "common/brightness.h"

namespace {
struct RampDurationPoint {
  float change, seconds;
};
constexpr RampDurationPoint kRampDurations[] = {
    {-100, 5},  {-1, 5},      {-0.3f, 5}, {-0.2f, 1.5f}, {-0.1f, 1}, {-0.04f, 0.5f}, {0, 5},
    {0.04f, 5}, {0.1f, 1.5f}, {0.2f, 1},  {0.3f, 0.75f}, {1, 0.1f},  {100, 0.1f}};

// Steps per second of a ramp, for slopes from 1 to 20 nits per second.
constexpr float kRampStepsPerSecond[96] = {
    10,       23.1151f, 32.8785f, 38.396f,  41.8532f, 44.2608f, 46.3086f, 48.197f,  49.0344f, 49.8113f,
    50.5881f, 51.3649f, 51.8875f, 52.2172f, 52.5469f, 52.8766f, 53.2063f, 53.536f,  53.8657f, 54.1955f,
    54.5252f, 54.8549f, 55.0995f, 55.2772f, 55.4549f, 55.6327f, 55.8104f, 55.9881f, 56.1658f, 56.3436f,
    56.5213f, 56.699f,  56.8767f, 57.0544f, 57.2322f, 57.4099f, 57.5876f, 57.7653f, 57.9431f, 58.1208f,
    58.2985f, 58.3457f, 58.3918f, 58.4379f, 58.484f,  58.5301f, 58.5763f, 58.6224f, 58.6685f, 58.7146f,
    58.7607f, 58.8068f, 58.8529f, 58.899f,  58.9451f, 58.9912f, 59.0373f, 59.0834f, 59.1295f, 59.1756f,
    59.2218f, 59.2679f, 59.314f,  59.3601f, 59.4062f, 59.4523f, 59.4984f, 59.5445f, 59.5906f, 59.6367f,
    59.6828f, 59.7289f, 59.775f,  59.8211f, 59.8673f, 59.9134f, 59.9595f, 60.0056f, 60.0517f, 60.0978f,
    60.1439f, 60.19f,   60.2361f, 60.2822f, 60.3283f, 60.3744f, 60.4205f, 60.4666f, 60.5128f, 60.5589f,
    60.605f,  60.6511f, 60.6972f, 60.7433f, 60.7894f, 60.8355f};

float interpolate(float x, float x0, float y0, float x1, float y1) {
  return y0 + (x - x0) * (y1 - y0) / (x1 - x0);
}
}  // namespace

float ramp_seconds(float change) {
  if (change < kRampDurations[0].change) return kRampDurations[0].seconds;
  for (std::size_t i = 1; i < std::size(kRampDurations); ++i) {
    const auto &before = kRampDurations[i - 1], &after = kRampDurations[i];
    if (change <= after.change)
      return interpolate(change, before.change, before.seconds, after.change, after.seconds);
  }
  return 0;
}

float ramp_steps_per_second(float nits_per_second) {
  constexpr float kSlowest = 1, kFastest = 20, kLowestRate = 1, kHighestRate = 80;
  constexpr std::size_t kLast = std::size(kRampStepsPerSecond) - 1;
  const float slope = std::isnan(nits_per_second) ? kSlowest : std::abs(nits_per_second);
  const float place = (std::clamp(slope, kSlowest, kFastest) - kSlowest) / kFastest * kLast;
  const std::size_t index = static_cast<std::size_t>(place);
  const float rate = index == kLast ? kRampStepsPerSecond[kLast]
                                    : kRampStepsPerSecond[index] +
                                          (place - static_cast<float>(index)) *
                                              (kRampStepsPerSecond[index + 1] - kRampStepsPerSecond[index]);
  return std::clamp(rate, kLowestRate, kHighestRate);
}

bool BrightnessChange::is_visible_change() const {
  if (current_nits == 0) return true;  // Any change counts, because the panel has no brightness yet.
  constexpr float kDaylight = 30, kNearlyFull = 0.97f;
  struct Thresholds {
    float down, up;
  };
  constexpr Thresholds kBright{0.25f, 0.1f}, kDim{0.2f, 0.15f};
  const auto passes = [](float change, const Thresholds& by) { return change > by.up || change < -by.down; };

  const float target = brightness_level(target_nits);
  const float change = target - brightness_level(current_nits);
  const bool reaches_full = target >= kNearlyFull && change > 0;
  if (is_ramping) {
    const float ratio = lux / previous_lux;
    return reaches_full || (passes(change, kBright) && (ratio <= 0.85f || ratio >= 1.15f));
  }
  const bool has_gone_dark = change > 0 && previous_lux > 0 && lux == 0;
  return reaches_full || has_gone_dark || passes(change, lux >= kDaylight ? kBright : kDim);
}
