// A curve that is defined by the points of a calibration.
#pragma once
#include <vector>

#include "display/colour/curve_lut.h"

class CurveCalibrationProvider {
 public:
  // The calibration curve has `positions` points. `pairs` contains the values of some of these points; the values of
  // the others are interpolated.
  struct Layout {
    std::span<const LutKnot> pairs;
    u32 positions;
  };
  virtual Layout get_engamma_layout() const = 0;
  // Stores the input of each point, in ascending order. Returns false if the inputs are unknown.
  virtual bool fill_sample_positions(std::span<double> positions) const = 0;

 protected:
  ~CurveCalibrationProvider() = default;
};

// Interpolates linearly between ascending positions. Outside of them, the curve is constant.
TransferCurve calibration_curve(std::vector<double> positions, std::span<const LutKnot> pairs);
TransferCurve calibration_curve(
    const CurveCalibrationProvider& provider);  // empty if there is no calibration
