#include "hub/motion/attitude/container.h"

#include <memory>

#include "hub/motion/core/commands.h"
#include "hub/motion/core/log.h"

void QVRHMXDMContainer::activate() {
  std::construct_at(&filter_, inputs_);
  filter_.setContainerRestarted(true);
  flags_ = 0;
  note(kHasGyroBias, inputs_.biasValid);
}

void QVRHMXDMContainer::onAccel(const AccelerometerEntry& sample, bool is_moving) {
  note_event(kStrongAcceleration, maxAbsComponent(sample.acceleration) > kStrongestAcceleration);
  note_event(kSawGravity, filter_.updateGravity());
  if (client->takes_motion && filter_.isReady())
    client->take_motion({filter_.attitude(), filter_.rotationRate(), filter_.userAcceleration(), sample.time,
                         inputs_.gyroOffMode != Quiescence::in_motion, is_moving});
}

void QVRHMXDMContainer::onGyro(Vector3 rate, u64 time) {
  note_event(kFastRotation, maxAbsComponent(rate) > kFastestRotation);
  filter_.predict(rate, time);
}

void QVRHMXDMContainer::report(u64 time) {
  if (client->takes_fast_motion && filter_.isReady())
    client->take_fast_motion(
        {filter_.attitude(), filter_.rotationRate(), filter_.userAcceleration(), flags_, time});
  if (has_heading && !inputs_.magRing.count()) return;
  note(kAttitudeReady, filter_.isReady());
  if (has_heading)
    client->publishReport(bytes_of(heading_report()), time);
  else
    client->publishReport(bytes_of(device_motion_report(flags_, filter_.attitude(), filter_.rotationRate(),
                                                        filter_.userAcceleration())),
                          time);
  flags_ &= kLastingFlags;
}

HeadingReport QVRHMXDMContainer::heading_report() {
  const Heading heading = filter_.heading();
  note(kHasHeading, heading.is_known);
  note(kFollowsCourse, filter_.isInCourseMode());
  note(kKnowsPlace, filter_.hasRecentVisualLocalization());
  const CompassCalibration& calibration = inputs_.magCalibration;
  note(kHasCalibration, calibration.source != kUncalibrated);
  return {.calibration_source = calibration.source,
          .flags = flags_,
          .calibration_confidence = calibration.confidence,
          .field = inputs_.magRing.newest(),
          .attitude = filter_.attitude(),
          .rotation_rate = filter_.rotationRate(),
          .user_acceleration = filter_.userAcceleration(),
          .heading = heading.degrees,
          .heading_accuracy = heading.accuracy,
          .device_field = offset_of(calibration)};
}

void QVRHMXDMContainer::on_magnetic_field(Vector3 field, u64 time) {
  const u16 reason = filter_.isInCourseMode() ? kSawCourse : kSawNorth;
  note(reason, filter_.updateMagneticField(field, time));
}

void QVRHMXDMContainer::onGyroBias(const GyroBiasRecord& record, bool is_first) {
  if (is_first) filter_.reset();
  note_event(kHasGyroBias, true);
  note_event(kBiasWasUpdated, record.is_updated);
}

void QVRHMXDMContainer::onCompassCalibration(const CompassCalibration& next) {
  filter_.onCompassCalibration(next);
}

void QVRHMXDMContainer::onVisualLocalization(const VisualLocalization& seen) {
  if (!client) return QVR_LOG("[QVRHMXDMContainer] Ignoring visual localization received while inactive");
  const auto [x, y, z, w] = seen.attitude;
  note_event(kSawPlace,
             filter_.updateVisualLocalization(seen.variance, seen.time, quatNormalize({x, y, z, w})));
}

void QVRHMXDMContainer::onVehicleState(const MotionStateRecord& state) {
  if (wants_heading() && follows_vehicles) filter_.exitCourseMode(state);
}

void QVRHMXDMContainer::onCourse(const CourseOverGround& course) {
  if (wants_heading() && follows_vehicles) note(kSawCourse, filter_.updateCourse(course));
}
