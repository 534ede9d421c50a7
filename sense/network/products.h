// The network's most expensive operation: sums of products of a table's rows with one or several columns.
//
// Each sum is calculated in the order of the values, with the same result as a simple loop. Therefore the four elements
// of a vector belong to four rows, and each element adds up the products of its own row.
#pragma once
#include <algorithm>
#include <array>

#include "sense/network/vectors.h"

template <typename Weight>
class RowBlock {
 public:
  // Missing rows after the end of the table are replaced by the last one.
  RowBlock(const Weight *table, u32 row_length, u32 first, u32 row_count) {
    for (u32 i = 0; i < 4; ++i)
      rows_[i] = table + std::size_t{std::min(first + i, row_count - 1)} * row_length;
  }

  // sums[c] += the rows' values from `begin` on, multiplied with column c.
  template <u32 kColumns>
  void add_products(u32 begin, u32 count, const float *columns, u32 column_length, Float4 *sums) const {
    std::array<Float4, kColumns> local;
    std::copy_n(sums, kColumns, local.begin());
    const Weight *const a = rows_[0] + begin, *const b = rows_[1] + begin, *const c = rows_[2] + begin,
                        *const d = rows_[3] + begin;
    u32 i = 0;
    for (; i + 4 <= count; i += 4) {
      const auto weights =
          transposed({load_float4(a + i), load_float4(b + i), load_float4(c + i), load_float4(d + i)});
#pragma GCC unroll 4
      for (u32 column = 0; column < kColumns; ++column) {
        const Float4 values = load_float4(columns + column * column_length + i);
#pragma GCC unroll 4
        for (u32 k = 0; k < 4; ++k) local[column] += weights[k] * values[k];
      }
    }
    for (; i < count; ++i) {
      const Float4 weights{float(a[i]), float(b[i]), float(c[i]), float(d[i])};
#pragma GCC unroll 4
      for (u32 column = 0; column < kColumns; ++column)
        local[column] += weights * columns[column * column_length + i];
    }
    std::copy_n(local.begin(), kColumns, sums);
  }

 private:
  std::array<const Weight *, 4> rows_;
};
