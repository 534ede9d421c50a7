#include "display/colour/matrix.h"

#include <algorithm>

namespace {
constexpr FixedPointFormat k32_32{32, 32};

constexpr s32 multiply_fixed_point(s32 a, s32 b) {  // rounded to the nearest value
  return static_cast<s32>(((s64{a} * b >> 23) + 1) >> 1);
}
s32 to_matrix_format(u64 value, FixedPointFormat format) {
  return static_cast<s32>(static_cast<u32>(convert_fixed_point(kMatrixFormat, value, format)));
}
constexpr s64 to_fixed_32_32(s32 value) { return s64{value} << 8; }
}  // namespace

void ColourMatrix::scale_rows(std::span<const u64, 3> factors, FixedPointFormat format) {
  for (u32 i = 0; i < 3; ++i)
    for (s32& value : rows_[i]) value = multiply_fixed_point(value, to_matrix_format(factors[i], format));
  is_applied_ = true;
}

void ColourMatrix::concatenate(std::span<const u64, 9> matrix, FixedPointFormat format) {
  const auto before = rows_;
  for (u32 row = 0; row < 3; ++row)
    for (u32 column = 0; column < 4; ++column) {
      s32 sum = 0;
      for (u32 i = 0; i < 3; ++i)
        sum += multiply_fixed_point(to_matrix_format(matrix[3 * row + i], format), before[i][column]);
      rows_[row][column] = sum;
    }
  is_applied_ = true;
}

void ColourMatrix::add_offsets(std::span<const u64, 3> offsets, FixedPointFormat format) {
  for (u32 i = 0; i < 3; ++i) (is_applied_ ? rows_[i][3] : pre_[i]) += to_matrix_format(offsets[i], format);
}

void ColourMatrix::append_conversion(const MatrixRecord& record) {
  std::array<u64, 15> values;
  std::ranges::copy(record, values.begin());
  const std::span<const u64, 15> all(values);
  add_offsets(all.first<3>(), k32_32);
  concatenate(all.subspan<3, 9>(), k32_32);
  add_offsets(all.last<3>(), k32_32);
}

void ColourMatrix::append_conversion(const std::array<float, 15>& record) {
  MatrixRecord values;
  std::ranges::transform(record, values.begin(), [](float value) {
    return to_fixed_32_32(static_cast<s32>(value * kFixedPointOne));
  });
  append_conversion(values);
}

void ColourMatrix::append_conversion(const std::array<double, 9>& coefficients) {
  MatrixRecord values{};
  std::ranges::transform(coefficients, values.begin() + 3, [](double value) {
    return to_fixed_32_32(static_cast<s32>(value * kFixedPointOne));
  });
  append_conversion(values);
}

void ColourMatrix::append_conversion(const std::array<s32, 15>& conversion) {
  MatrixRecord values;
  std::ranges::transform(conversion, values.begin(), [](s32 value) { return s64{value} << 4; });
  append_conversion(values);
}

bool ColourMatrix::invert() {
  FixedPointMatrix inverse;
  for (u32 i = 0; i < 9; ++i) inverse[i] = to_fixed_32_32(rows_[i / 3][i % 3]);
  if (!matrix_invert(inverse, inverse)) return false;
  for (u32 i = 0; i < 3; ++i) {
    for (u32 column = 0; column < 3; ++column)
      rows_[i][column] = to_matrix_format(static_cast<u64>(inverse[3 * i + column]), k32_32);
    const s32 pre_offset = pre_[i];
    pre_[i] = -rows_[i][3];
    rows_[i][3] = -pre_offset;
  }
  return true;
}

// Scales the matrix so that no channel exceeds its maximum.
void ColourMatrix::normalize() {
  if (!is_applied_) return;
  s64 largest = INT64_MIN;
  for (const auto& row : rows_) largest = std::max(largest, s64{row[0]} + row[1] + row[2]);
  if (!largest) return;
  const u64 factor = static_cast<u64>(fixed_div_32_32(kOne32, largest << 8));
  scale_rows(std::array{factor, factor, factor}, k32_32);
}

MatrixRecord ColourMatrix::record() const {
  MatrixRecord record;
  for (u32 i = 0; i < 3; ++i) {
    record[i] = to_fixed_32_32(pre_[i]);
    record[12 + i] = to_fixed_32_32(rows_[i][3]);
    for (u32 column = 0; column < 3; ++column) record[3 + 3 * i + column] = to_fixed_32_32(rows_[i][column]);
  }
  return record;
}

ColourMatrix::Words ColourMatrix::words(FixedPointFormat pre_offset, FixedPointFormat coefficients,
                                        FixedPointFormat post_offset) const {
  const auto to = [](FixedPointFormat format, s32 value) {
    return static_cast<u32>(convert_fixed_point(format, static_cast<u32>(value), kMatrixFormat));
  };
  Words words;
  for (u32 i = 0; i < 3; ++i) {
    words[i] = to(pre_offset, pre_[i]);
    words[12 + i] = to(post_offset, rows_[i][3]);
    for (u32 column = 0; column < 3; ++column) words[3 + 3 * i + column] = to(coefficients, rows_[i][column]);
  }
  return words;
}
