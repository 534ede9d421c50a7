// A colour matrix on its way between the host and the pipe, which leads from one colour to another as M (x + pre) + post:
// pre-offsets, coefficients row by row, post-offsets, with 32 bits behind the point.
#pragma once
#include <array>

#include "common/types.h"

using MatrixRecord = std::array<s64, 15>;
using MatrixBytes = std::array<u8, sizeof(MatrixRecord)>;

using MatrixCoefficients = std::array<s64, 9>;  // without offsets
using CoefficientBytes = std::array<u8, sizeof(MatrixCoefficients)>;
