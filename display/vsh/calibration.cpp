#include "display/vsh/calibration.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {
namespace {
using UnalignedU16 = VshCalibration::UnalignedU16;
constexpr float kFixed8ToFloat = 1 / 256.0f;

// Finds the smallest key that is not less than `value`. The keys are in descending order. Returns -1 if there is none.
template <s32 count>
s32 find(const UnalignedU16 (&keys)[count], float value, float unit) {
  s32 index = count - 1;
  while (index >= 0 && value > static_cast<float>(keys[index]) * unit) --index;
  return index;
}

struct LinearInterpolation {
  float at, first_key, second_key;
  float operator()(float first, float second) const {
    if (first_key == second_key) return second;
    return second + (at - second_key) * (first - second) / (first_key - second_key);
  }
};

std::optional<s32> log_rejection(const char* reason) {
  log_error("%s", reason);
  return std::nullopt;
}
}  // namespace

std::optional<s32> expected_reading(const VshCalibration& calibration, const VshOperatingPoint& now) {
  constexpr float kDarkest = 25, kHighest = 1e9f;
  const auto& [picture, brightness, temperature, level] = now;
  if (brightness < kDarkest) return log_rejection("VSH: Brightness below min (25 nits)\n");
  if (picture >= VshCalibration::kPictureCount) return log_rejection("VSH: Wrong UI ID\n");
  const s32 bright = find(calibration.brightnesses, brightness, 1);
  if (bright < 0) return log_rejection("VSH: Brightness out of range!\n");
  const s32 dark = std::min<s32>(bright + 1, VshCalibration::kBrightnessCount - 1);

  // Outside of the calibrated temperature range, the nearest calibrated temperature is used.
  const s32 found = find(calibration.temperatures, temperature, kFixed8ToFloat);
  const s32 warm = std::max(found, 0);
  const s32 cold = found < 0 ? 0 : std::min<s32>(found + 1, VshCalibration::kTemperatureCount - 1);

  const LinearInterpolation by_temperature{
      temperature, static_cast<float>(calibration.temperatures[warm]) * kFixed8ToFloat,
      static_cast<float>(calibration.temperatures[cold]) * kFixed8ToFloat};
  const LinearInterpolation by_brightness{brightness, static_cast<float>(calibration.brightnesses[bright]),
                                          static_cast<float>(calibration.brightnesses[dark])};
  const auto reading = [&](s32 place) {
    return by_temperature(static_cast<float>(calibration.readings[warm][place][picture]),
                          static_cast<float>(calibration.readings[cold][place][picture]));
  };
  const auto scale = [&](s32 place) {
    return static_cast<float>(calibration.scales[place][picture]) * kFixed8ToFloat;
  };
  const float expected = by_brightness(reading(bright), reading(dark)) * level /
                         (by_brightness(scale(bright), scale(dark)) / 100);
  if (!(expected >= 0 && expected < kHighest)) return log_rejection("VSH: Brightness out of range!\n");
  return static_cast<s32>(expected);
}

}  // namespace GXV
