// A curve that a calibration gives point by point.
#pragma once
#include <vector>

#include "display/colour/curve_lut.h"

class CalibrationProvider {
 public:
  // A code for each place in its table, and what the codes lead to.
  struct Layout {
    std::span<const LutKnot> pairs;
    u32 positions;
  };
  virtual Layout get_engamma_layout() const = 0;
  virtual bool fill_positions(std::span<double> positions) const = 0;  // false: it does not know them

 protected:
  ~CalibrationProvider() = default;
};

// Lines between ascending positions; beyond them it stays as it is.
TransferCurve calibration_curve(std::vector<double> positions, std::span<const LutKnot> pairs);
TransferCurve calibration_curve(const CalibrationProvider& provider);  // empty: there is none
