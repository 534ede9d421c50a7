#include "soc/display/colour_registers.h"

#include <algorithm>

namespace soc {

CurveTables::CurveTables(const RegisterStorage& registers, u64 place, std::span<const CurveKnot> knots,
                         float one)
    : knots_(knots), entries_(3 * (knots.back().entry + 1)) {
  for (float& entry : entries_) {
    entry = static_cast<float>(registers.get(place)) / one;
    place += 4;
  }
}

float CurveTables::look_up(const float* table, float input) const {
  const float limited = std::clamp(input, 0.0f, knots_.back().input);
  const auto upper = std::ranges::lower_bound(knots_.subspan(1), limited, {}, &CurveKnot::input);
  const CurveKnot &from = upper[-1], &to = *upper;
  const float position =
      (limited - from.input) / (to.input - from.input) * static_cast<float>(to.entry - from.entry);
  const u32 index = std::min(static_cast<u32>(position), to.entry - from.entry - 1);
  const float* const entry = table + from.entry + index;
  return entry[0] + (entry[1] - entry[0]) * (position - static_cast<float>(index));
}

Light CurveTables::operator()(const Light& colour) const {
  const std::size_t length = entries_.size() / 3;
  return {look_up(&entries_[0], colour[0]), look_up(&entries_[length], colour[1]),
          look_up(&entries_[2 * length], colour[2])};
}

MatrixStage::MatrixStage(const RegisterStorage& registers, const MatrixRegisterOffsets& offsets,
                         u32 before_fraction, u32 after_fraction) {
  // Coefficients have 16 bits, 12 of them after the binary point. Offsets have two bits before it.
  constexpr u32 kCoefficientFraction = 12, kCoefficientBits = 16, kOffsetBits = 2;
  const auto read_value = [&](u64 place, u32 bits, u32 fraction) {
    const s32 word = static_cast<s32>(static_cast<u32>(registers.get(place)) << (32 - bits));
    return static_cast<float>(word >> (32 - bits)) / static_cast<float>(1u << fraction);
  };
  for (u32 i = 0; i < 3; ++i) {
    before_[i] = read_value(offsets.before + 4 * i, before_fraction + kOffsetBits, before_fraction);
    after_[i] = read_value(offsets.after + 4 * i, after_fraction + kOffsetBits, after_fraction);
  }
  for (u32 i = 0; i < 9; ++i)
    rows_[i] = read_value(offsets.coefficients + 4 * i, kCoefficientBits, kCoefficientFraction);
}

Light MatrixStage::operator()(const Light& colour) const {
  Light result = after_;
  for (u32 row = 0; row < 3; ++row)
    for (u32 i = 0; i < 3; ++i) result[row] += rows_[3 * row + i] * (colour[i] + before_[i]);
  return result;
}

}  // namespace soc
