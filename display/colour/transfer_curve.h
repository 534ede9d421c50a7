// Transfer curves that the host defines by parameters, with additional functions of the display. Inputs and results are
// usually between 0 and 1.
#pragma once
#include <functional>

#include "common/types.h"

using TransferCurve = std::function<double(double)>;  // empty: no curve

// The types 2 to 5 are power functions above a threshold. Below it, the curve is 0, constant, a line through the origin
// or another line.
enum CurveType : u32 {
  kPowerCurve = 1,
  kZeroToeCurve = 2,
  kFlatToeCurve = 3,
  kLinearToeCurve = 4,
  kOffsetToeCurve = 5,
  kPqEncodingCurve = 6,
  kPqDecodingCurve = 7,
  kTableCurve = 8,
};

struct CurveParams {
  u32 header, reserved;
  u32 type;  // a CurveType
  float g, a, b, c, d, e, f;
  u32 reserved2;
  u32 entries;  // number of table entries for kTableCurve, at least 2
};

struct CurveDescriptor {
  const CurveParams* params = nullptr;
  const float* table = nullptr;  // table entries, for kTableCurve
};

TransferCurve make_transfer_curve(const CurveDescriptor& descriptor);  // the descriptor must have parameters
// Returns the input for which the curve returns `value`, which must not be in the linear part of the curve.
double invert_curve(const CurveDescriptor& descriptor, double value);

// Returns a curve that applies `inner`, then `outer`.
TransferCurve compose(TransferCurve outer, TransferCurve inner);
TransferCurve scaled_power(float exponent, float scale);  // a power function of x / scale
TransferCurve inverse_power(float exponent);

constexpr float kInverseDisplayGamma = 0.45454547f;  // 1 / 2.2, the usual gamma for displays

// Returns a gamma curve of 1 / 2.2. Below 1 / factor, `inner` replaces it, so that dark details stay visible.
TransferCurve add_linear_toe(TransferCurve inner, float factor);
// As `add_linear_toe`, with sRGB below 1 / scale.
TransferCurve srgb_with_linear_toe(double scale);

// Increases the contrast of `inner` by cutting off the part `strength` of its range, half of this part at each end.
TransferCurve add_contrast(TransferCurve inner, float strength);
