#include "hub/motion/attitude/heading_inputs.h"

#include "hub/motion/core/log.h"

void HeadingInputs::onGyro(Vector3 rate, u64 time) {
  const u64 before = lastGyroTime;
  const bool has_rested = gyroOffMode != Quiescence::in_motion;
  QVRHMXDMInputs::onGyro(rate, time);
  if (!biasValid) return;
  if (has_rested) turns_.resetGyroAttitude();
  if (before && before < time) turns_.add(static_cast<float>(time - before) * 1e-6f * rotationRate, time);
  minHistoryW = turns_.cosine_of_half_max_angle();
}

void HeadingInputs::applyVehicleState(const MotionStateRecord& state) {
  QVRHMXDMInputs::applyVehicleState(state);
  const bool is_mounted = state.fastTravel && state.valid >= 2 && state.mounted && state.mounted_valid;
  if (is_mounted) vehicleMountTime = lastGyroTime;
  if (is_mounted && !vehicularMounted) QVR_LOG("CourseCorrection, Enter VehicularMounted");
  vehicularMounted = is_mounted;
}

Vector3 HeadingInputs::calibrated(Vector3 field) const {
  const Vector3 seen = calibrated_field(magCalibration, field);
  const float radius = earth_field_strength(magCalibration), reference = magCalibration.reference_radius;
  return magCalibration.source == kConfirmedFit && reference > 0 && radius > 0 ? radius / reference * seen
                                                                               : seen;
}
