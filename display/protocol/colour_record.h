// A colour matrix in calls of the host. The result for a colour x is M (x + pre) + post. The record consists of the
// offsets pre, the coefficients of M row by row, and the offsets post, all with 32 fractional bits.
#pragma once
#include <array>

#include "common/types.h"

using MatrixRecord = std::array<s64, 15>;
using MatrixBytes = std::array<u8, sizeof(MatrixRecord)>;

using MatrixCoefficients = std::array<s64, 9>;  // the coefficients of a matrix without its offsets
using CoefficientBytes = std::array<u8, sizeof(MatrixCoefficients)>;
