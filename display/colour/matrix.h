// Colour matrices, which calculate M (x + pre) + post. Numbers are in 8.24 format: 1.0 is 0x100'0000.
#pragma once
#include <array>
#include <span>

#include "display/colour/fixed_point.h"
#include "display/protocol/colour_record.h"

constexpr FixedPointFormat kMatrixFormat{8, 24};

class ColourMatrix {
 public:
  static constexpr s32 kFixedPointOne = 1 << 24;

  s32 coefficient(u32 row, u32 column) const { return rows_[row][column]; }
  s32 pre_offset(u32 i) const { return pre_[i]; }
  s32 post_offset(u32 i) const { return rows_[i][3]; }

  void scale_rows(std::span<const u64, 3> factors, FixedPointFormat format);
  void concatenate(std::span<const u64, 9> matrix,
                   FixedPointFormat format);  // `matrix` is applied after this one
  void add_offsets(std::span<const u64, 3> offsets, FixedPointFormat format);
  void append_conversion(const MatrixRecord& record);
  void append_conversion(const std::array<float, 15>& record);
  void append_conversion(const std::array<double, 9>& coefficients);
  void append_conversion(const std::array<s32, 15>& conversion);  // `conversion` has 28 fractional bits
  bool invert();                                                  // returns false if there is no inverse
  void normalize();

  MatrixRecord record() const;
  // Returns the pre-offsets, the coefficients by row and the post-offsets, in the formats of the hardware.
  using Words = std::array<u32, 15>;
  Words words(FixedPointFormat pre, FixedPointFormat coefficients, FixedPointFormat post) const;

 private:
  std::array<std::array<s32, 4>, 3> rows_{
      {{kFixedPointOne, 0, 0, 0}, {0, kFixedPointOne, 0, 0}, {0, 0, kFixedPointOne, 0}}};
  std::array<s32, 3> pre_{};
  // Whether coefficients were applied. Later offsets must not be multiplied by them, so `add_offsets` adds to the
  // post-offset instead of the pre-offset.
  bool is_applied_ = false;
};
