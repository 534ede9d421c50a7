#include "hub/motion/attitude/container.h"

#include <memory>

#include "hub/motion/core/commands.h"
#include "hub/motion/core/log.h"

void QVRHMXDMContainer::activate() {
  std::construct_at(&filter_, inputs_);
  filter_.setContainerRestarted(true);
  flags_ = 0;
  set_flag(kHasGyroBias, inputs_.biasValid);
}

void QVRHMXDMContainer::onAccel(const AccelerometerSample& sample, bool is_moving) {
  set_event_flag(kStrongAcceleration, maxAbsComponent(sample.acceleration) > kMaxAcceleration);
  set_event_flag(kCorrectedByGravity, filter_.updateGravity());
  if (client->needs_motion && filter_.isReady())
    client->on_motion({filter_.attitude(), filter_.rotationRate(), filter_.userAcceleration(), sample.time,
                       inputs_.gyroOffMode != Quiescence::in_motion, is_moving});
}

void QVRHMXDMContainer::onGyro(Vector3 rate, u64 time) {
  set_event_flag(kFastRotation, maxAbsComponent(rate) > kMaxRotationRate);
  filter_.predict(rate, time);
}

void QVRHMXDMContainer::report(u64 time) {
  if (client->needs_high_rate_motion && filter_.isReady())
    client->on_high_rate_motion(
        {filter_.attitude(), filter_.rotationRate(), filter_.userAcceleration(), flags_, time});
  if (has_heading && !inputs_.magRing.count()) return;
  set_flag(kAttitudeReady, filter_.isReady());
  if (has_heading)
    client->publishReport(bytes_of(make_heading_report()), time);
  else
    client->publishReport(
        bytes_of(make_device_motion_report(flags_, filter_.attitude(), filter_.rotationRate(),
                                           filter_.userAcceleration())),
        time);
  flags_ &= kStateFlagMask;
}

HeadingReport QVRHMXDMContainer::make_heading_report() {
  const Heading heading = filter_.heading();
  set_flag(kHasHeading, heading.is_known);
  set_flag(kUsesCourse, filter_.isInCourseMode());
  set_flag(kHasLocation, filter_.hasRecentVisualLocalization());
  const CompassCalibration& calibration = inputs_.magCalibration;
  set_flag(kHasCalibration, calibration.source != kUncalibrated);
  return {.calibration_source = calibration.source,
          .flags = flags_,
          .calibration_confidence = calibration.confidence,
          .field = inputs_.magRing.newest(),
          .attitude = filter_.attitude(),
          .rotation_rate = filter_.rotationRate(),
          .user_acceleration = filter_.userAcceleration(),
          .heading = heading.degrees,
          .heading_accuracy = heading.accuracy,
          .device_field = hard_iron_offset(calibration)};
}

void QVRHMXDMContainer::on_magnetic_field(Vector3 field, u64 time) {
  const u16 reason = filter_.isInCourseMode() ? kCorrectedByCourse : kCorrectedByCompass;
  set_flag(reason, filter_.updateMagneticField(field, time));
}

void QVRHMXDMContainer::onGyroBias(const GyroBiasRecord& record, bool is_first) {
  if (is_first) filter_.reset();
  set_event_flag(kHasGyroBias, true);
  set_event_flag(kBiasWasUpdated, record.is_updated);
}

void QVRHMXDMContainer::onCompassCalibration(const CompassCalibration& next) {
  filter_.onCompassCalibration(next);
}

void QVRHMXDMContainer::onVisualLocalization(const VisualLocalization& seen) {
  if (!client) {
    QVR_LOG("[QVRHMXDMContainer] Ignoring visual localization received while inactive");
    return;
  }
  const auto [x, y, z, w] = seen.attitude;
  set_event_flag(kCorrectedByLocation,
                 filter_.updateVisualLocalization(seen.variance, seen.time, quatNormalize({x, y, z, w})));
}

void QVRHMXDMContainer::onVehicleState(const MotionStateRecord& state) {
  if (needs_heading() && uses_vehicle_course) filter_.exitCourseMode(state);
}

void QVRHMXDMContainer::onCourse(const CourseOverGround& course) {
  if (needs_heading() && uses_vehicle_course) set_flag(kCorrectedByCourse, filter_.updateCourse(course));
}
