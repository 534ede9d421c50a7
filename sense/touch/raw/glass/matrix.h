// Multiplies a matrix by a vector.
#pragma once
#include "sense/network/products.h"

// Adds the product to `result`, which has a value for each row.
inline void add_product(const float* matrix, u32 rows, u32 columns, const float* values, float* result) {
  for (u32 row = 0; row < rows; row += 4) {
    Float4 sums{};
    RowBlock<float>(matrix, columns, row, rows).add_products<1>(0, columns, values, columns, &sums);
    for (u32 i = 0; i < std::min(4u, rows - row); ++i) result[row + i] += sums[i];
  }
}
