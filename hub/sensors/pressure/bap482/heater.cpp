#include "hub/sensors/pressure/bap482/heater.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {
constexpr u32 kMaxHeaterResistorsWithoutTarget = 42, kMaxHeaterResistorRegisterValue = 255;
constexpr float kTrimFactors[] = {1.00f, 1.04f, 1.08f, 1.12f, 1.15f, 1.19f, 1.23f, 1.27f,
                                  0.69f, 0.73f, 0.77f, 0.81f, 0.85f, 0.88f, 0.92f, 0.96f};

u32 max_heater_resistors_for_target(u32 target, float trim) {
  constexpr float kSingleResistance = 420, kLoss = 0.02f;
  const float resistors = (trim - kLoss) * kSingleResistance * 1000 / static_cast<float>(target);
  return static_cast<u32>(std::min<float>(resistors, kMaxHeaterResistorRegisterValue));
}
}  // namespace

float heater_trim(u8 code) { return code < std::size(kTrimFactors) ? kTrimFactors[code] : 1; }

u32 heater_resistor_count(u32 requested, u32 target, float trim) {
  const u32 most = target ? max_heater_resistors_for_target(target, trim) : kMaxHeaterResistorsWithoutTarget;
  if (requested == 0) return 0;
  if (requested == kAllHeaterResistors) return target ? most : 0;
  const float factor = target ? trim : 1, wanted = 1 / static_cast<float>(requested);
  const float exact = factor * static_cast<float>(requested);
  if (exact < 1) return std::min(1u, most);
  if (exact > static_cast<float>(most)) return most;
  const float below = std::floor(exact), above = std::ceil(exact);
  const bool is_below = std::fabs(wanted - factor / below) < std::fabs(wanted - factor / above);
  return std::min(static_cast<u32>(is_below ? below : above), most);
}
