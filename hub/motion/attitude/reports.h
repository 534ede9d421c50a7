// Reports of device motion for the host. The services "devmotion" and "devmotion6" send them at the interval that the
// host sets with kReportInterval (hub/sensors/properties.h). The gyroscope runs until the host sets this interval to 0,
// even while the host sleeps. A host that needs no device motion during its sleep should set it to 0 before. After
// that, "devmotion" still keeps the gyroscope on for ten seconds.
//
// Both services send nothing until the host has started their link with kLinkStart. Other sensors already send reports
// when the link is open.
//
// While the host is awake, the core processes each sample as soon as it is measured, because a report combines the
// newest samples of all sensors. At any interval, "devmotion" therefore wakes the core 300 times a second, and
// "devmotion6" 200 times.
//
// The user acceleration is that of the accelerometer's filtered samples, so it lags behind the attitude (kFilterEnabled
// in hub/sensors/properties.h). Like those samples, it is opposite to the acceleration of the device's movement.
//
// A turn that is slower than three degrees a second and almost even for half a second is mistaken for the gyroscope's
// bias, for example while the hand sways on the handle of a pram. The attitude can then be wrong by a few degrees.
#pragma once
#include "hub/motion/maths/quaternion.h"

enum DeviceMotionFlag : u16 {  // the first eight flags are events since the last report
  kFastRotation = 1 << 0,      // faster than the gyroscope's range
  kStrongAcceleration = 1 << 1,
  kCorrectedByGravity = 1 << 2,
  kCorrectedByCompass = 1 << 3,
  kBiasWasUpdated = 1 << 4,
  kCorrectedByCourse = 1 << 5,  // never set by this image, like kUsesCourse
  kCorrectedByLocation = 1 << 6,
  // Without this flag, attitude, rotation rate and user acceleration are not valid. It is never set unless the host has
  // sent GyroBiasFit (gyro_protocol.h).
  kAttitudeReady = 1 << 8,
  kHasGyroBias = 1 << 9,
  kHasCalibration = 1 << 10,  // the compass is calibrated; see HeadingReport::calibration_source
  kUsesCourse = 1 << 11,
  kHasHeading = 1 << 13,
  kHasLocation = 1 << 14,
};
constexpr u16 kStateFlagMask = 0xFF00;

// Report of "devmotion6". It is shorter than the 88 bytes that the service's HID report descriptor declares.
struct DeviceMotionReport {
  u8 kind = 3;
  u8 flags[2];  // the low byte first
  u8 unused[9]{};
  QVRQuaternion attitude;     // rotation from the device's frame to the reference frame
  Vector3 rotation_rate;      // in radians a second
  Vector3 user_acceleration;  // in g, without gravity
};
constexpr DeviceMotionReport make_device_motion_report(u16 flags, const QVRQuaternion& attitude,
                                                       Vector3 rotation_rate, Vector3 user_acceleration) {
  return {.flags = {static_cast<u8>(flags), static_cast<u8>(flags >> 8)},
          .attitude = attitude,
          .rotation_rate = rotation_rate,
          .user_acceleration = user_acceleration};
}

struct HeadingReport {
  u8 kind = 2;
  u8 calibration_source;
  u16 flags;
  u8 unused[8]{};
  float calibration_confidence;
  Vector3 field;  // in microtesla
  QVRQuaternion attitude;
  Vector3 rotation_rate, user_acceleration;
  // In degrees. `heading` is the direction of the display's upper edge, clockwise from magnetic north. For a tilted
  // display, it is the direction that the edge would have if the display were turned about a horizontal axis until it
  // is level. It is -1 until there is an attitude. While `heading_accuracy` is above 89, the heading can be arbitrary,
  // for example because the compass is not calibrated yet. It stays above 89 until `calibration_confidence` exceeds
  // 0.81 and the wearer has turned the watch by 10 degrees within 0.3 seconds, even if the heading is already right.
  // Only after such a turn is a heading corrected that is wrong because of a magnetic object, such as a car. The
  // accuracy can rise above 89 again when the wearer raises the arm after a walk, because the compass is then
  // calibrated anew.
  //
  // If the arm moves while the host starts to request these reports, for example because the wearer raises it or runs,
  // the first headings and attitudes can be wrong by 70 degrees or more. This error disappears within three seconds; in
  // a run, it can take half a minute.
  float heading, heading_accuracy;
  Vector3 device_field;  // the part of `field` that the device itself causes
};
static_assert(sizeof(DeviceMotionReport) == 52 && sizeof(HeadingReport) == 88);
