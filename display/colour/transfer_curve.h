// Curves that the host chooses by parameters, and what the display adds to them. A curve leads from one figure to another,
// mostly between 0 and 1.
#pragma once
#include <functional>

#include "common/types.h"

using TransferCurve = std::function<double(double)>;  // empty: there is none

struct CurveParams {
  u32 header, reserved;
  u32 type;  // 1-8
  float g, a, b, c, d, e, f;
  u32 reserved2;
  u32 entries;  // of the table of type 8, at least 2
};

struct CurveDescriptor {
  const CurveParams* params = nullptr;
  const float* table = nullptr;  // of type 8
};

TransferCurve make_transfer_curve(const CurveDescriptor& descriptor);  // which has parameters
double find_input(const CurveDescriptor& descriptor,
                  double value);  // that a curve leads to it, above its line

// One curve in another's figures.
TransferCurve composed(TransferCurve outer, TransferCurve inner);
TransferCurve scaled_power(float exponent, float scale);  // the power of a part of the scale
TransferCurve inverse_power(float exponent);

constexpr float kDisplayRoot = 0.45454547f;  // 1 / 2.2: the power that light for displays is encoded with

// Gamma curves of 1 / 2.2 whose dark end is another curve, so that details remain there: up to 1 / factor.
TransferCurve with_toe(TransferCurve inner, float factor);
TransferCurve srgb_with_toe(double scale);  // of the end; the rest of sRGB is stretched over it

// More contrast: so much of the range is cut off, half of it at each end.
TransferCurve with_contrast(TransferCurve inner, float strength);
