#include "hub/motion/attitude/field_monitor.h"

#include "hub/motion/core/log.h"

void MagneticFieldMonitor::restart() {
  disturbance_.reset();
  disturbances_.clear();
  slow_disturbances_.clear();
  until_slow_ = kSlowHistoryDecimation;
  tolerance_ = kMinTolerance;
  time_ = quiet_time_ = 0;
  turns_ = is_trusted_ = false;
  reference_ = 0;
  inputs_.magRing.clear();
  field_.configure(0.007957747f, 0.01f);
}

Vector3 MagneticFieldMonitor::update(Vector3 raw, u64 time, float limit) {
  if (maxAbsComponent(raw) < limit) field_.update(raw);
  const Vector3 field = field_.state();
  if (vec3Norm(field) == 0) {
    QVR_LOG("zero magnitude raw field, ignoring.");
    return field;
  }
  inputs_.disturbance = vec3Norm(inputs_.calibrated(field)) - 1;
  const FieldRange field_range = measure_field_range();
  const float tolerance = tolerance_at(time, field_range.max_strength);
  detect_turns(tolerance);

  // The field can become trusted, or lose this trust, only while the device turns.
  const bool is_consistent = this->is_consistent(field_range, tolerance);
  const bool is_valid = is_consistent && (is_trusted_ || turns_);
  is_trusted_ = is_valid || (is_trusted_ && !turns_);
  const CompassCalibration& calibration = inputs_.magCalibration;
  const bool is_calibrated = calibration.confidence > 0.6f && calibration.source == kConfirmedFit;
  inputs_.magnetometerValid = is_valid || !is_calibrated;
  inputs_.magRing.push(field);
  return field;
}

MagneticFieldMonitor::FieldRange MagneticFieldMonitor::measure_field_range() {
  const float newest = disturbance_.filter(inputs_.disturbance);
  FieldRange field_range;
  disturbances_.push(newest);
  if (disturbances_.is_full()) field_range.fast = newest - disturbances_.at(0);
  if (--until_slow_ == 0) {
    until_slow_ = kSlowHistoryDecimation;
    slow_disturbances_.push(newest);
  }
  if (slow_disturbances_.is_full()) {
    field_range.max_strength = slow_disturbances_.maxFrom(0);
    field_range.slow =
        std::fmax(field_range.max_strength, newest) - std::fmin(slow_disturbances_.minFrom(0), newest);
  }
  return field_range;
}

// Returns by how much the magnetic field's strength may differ from the calibrated one. `max_strength` is the strongest
// recent disturbance. If it has stayed above kMinTolerance for three minutes, the tolerance is raised, because then
// the calibration is probably wrong, not the field.
float MagneticFieldMonitor::tolerance_at(u64 time, float max_strength) {
  constexpr float kMax = 0.3f, kGrowth = 1e-6f / 1800;  // `kGrowth` is the growth in a microsecond
  constexpr u64 kLongQuiet = 180'000'000;
  if (time_) tolerance_ = std::fmin(tolerance_ + static_cast<float>(time - time_) * kGrowth, kMax);
  time_ = time;
  if (tolerance_ > max_strength) tolerance_ = std::fmax(max_strength, kMinTolerance);
  if (max_strength < kMinTolerance) quiet_time_ = time;
  return time - quiet_time_ > kLongQuiet ? tolerance_ : kMinTolerance;
}

void MagneticFieldMonitor::detect_turns(float tolerance) {
  // Cosines of half the angle by which the device has turned, for angles of 10 and 2 degrees.
  constexpr float kTurned = 0.9961947f, kKept = 0.9998477f;
  if (!turns_ && inputs_.minHistoryW < kTurned) {
    turns_ = true;
    reference_ = 0;
  } else if (turns_ && inputs_.minHistoryW > kKept) {
    turns_ = false;
    if (std::fabs(inputs_.disturbance) < tolerance) reference_ = inputs_.disturbance;
  }
}

bool MagneticFieldMonitor::is_consistent(const FieldRange& field_range, float tolerance) const {
  return std::fabs(inputs_.disturbance) < tolerance &&
         std::fabs(inputs_.disturbance - reference_) < (turns_ ? 0.3f : 0.02f) &&
         std::fabs(field_range.fast) < 0.05f && std::fabs(field_range.slow) < 0.075f;
}
