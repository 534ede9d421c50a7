// A colour matrix in calls of the host. It calculates M (x + pre) + post and consists of pre-offsets, coefficients by
// row, and post-offsets, all with 32 fractional bits.
#pragma once
#include <array>

#include "common/types.h"

using MatrixRecord = std::array<s64, 15>;
using MatrixBytes = std::array<u8, sizeof(MatrixRecord)>;

using MatrixCoefficients = std::array<s64, 9>;  // without offsets
using CoefficientBytes = std::array<u8, sizeof(MatrixCoefficients)>;
