// Fixed-point conversions for the values that the host and the compasses exchange.
#pragma once
#include <algorithm>

#include "common/reader.h"
#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/sensors/compass/correction.h"
#include "hub/sensors/kinds/transform.h"

constexpr float kQ8Scale = 256, kQ16Scale = 65536;

inline Axes to_fixed_point(const MagneticField& field, float scale) {
  Axes fixed;
  for (u32 i = 0; i < fixed.size(); ++i) fixed[i] = static_cast<s32>(field[i] * scale);
  return fixed;
}
inline MagneticField read_fixed_point(Reader& reader, float scale) {
  const auto fixed = reader.read<Axes>();
  MagneticField field;
  for (u32 i = 0; i < field.size(); ++i) field[i] = static_cast<float>(fixed[i]) / scale;
  return field;
}

template <typename... Values>
IoStatus write_values(Writer& out, const Values&... values) {
  return (out.write(values) && ...) ? IoStatus::ok : HMX_failure(IoStatus::bad_argument);
}

// Answers with the electric current whose magnetic field is subtracted from the measured one. Fails if this correction
// is off.
inline IoStatus reply_electric_current(Writer& out, bool is_on, float input) {
  constexpr float kMaxValue = 0x1p62f;
  if (!is_on) return HMX_failure(IoStatus::unsupported);
  return write_values(out, static_cast<s64>(std::clamp(input * kQ16Scale, -kMaxValue, kMaxValue)));
}
template <typename Fixed>
IoStatus set_electric_current(Reader reader, bool is_on, float& input) {
  if (!is_on) return HMX_failure(IoStatus::unsupported);
  const auto fixed = reader.read<Fixed>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  input = static_cast<float>(fixed) / kQ16Scale;
  return IoStatus::ok;
}
