// Detects whether the magnetic field around the device is the earth's: its strength must fit the calibration and must
// stay constant while the device turns.
#pragma once
#include "hub/motion/attitude/heading_inputs.h"
#include "hub/motion/maths/iir_filter.h"

class MagneticFieldMonitor {
 public:
  constexpr explicit MagneticFieldMonitor(HeadingInputs& inputs) : inputs_(inputs) {}

  // Must be called when the compass is switched on. HeadingInputs contains no field until the compass has measured one.
  void restart();
  // Filters the field, and writes the field and its quality to the HeadingInputs. `limit` is the sensor's range.
  Vector3 update(Vector3 field, u64 time, float limit);

 private:
  struct FieldRange {
    float fast = 0, slow = 0, max_strength = 0;
  };
  FieldRange measure_field_range();
  float tolerance_at(u64 time, float max_strength);
  void detect_turns(float tolerance);
  bool is_consistent(const FieldRange& field_range, float tolerance) const;

  static constexpr float kMinTolerance = 0.1f;
  static constexpr u32 kSlowHistoryDecimation = 10;  // every tenth sample is also added to the slow history
  static constexpr float kLowPassNumerator[] = {0.108175f, 0.191674f, 0.108175f},
                         kLowPassDenominator[] = {1, -0.994721f, 0.412711f};
  static constexpr QVRIIRCoefficients kLowPassFilter{kLowPassNumerator, kLowPassDenominator, 2};

  HeadingInputs& inputs_;
  QVRLowPassFilter3 field_;
  QVRIIRFilter<2> disturbance_{kLowPassFilter};
  // The field's disturbance in the last ten samples, and in ten samples at a tenth of the sample rate.
  QVRRingBuffer<float, 10> disturbances_, slow_disturbances_;
  u32 until_slow_ = kSlowHistoryDecimation;

  float tolerance_ = kMinTolerance;
  u64 time_ = 0, quiet_time_ = 0;
  bool turns_ = false;
  float reference_ = 0;  // the disturbance when the device last stopped turning
  bool is_trusted_ = false;
};
