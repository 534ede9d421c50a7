// The estimated device motion for one client: an attitude filter, and flags for all events since the last report to the
// client.
#pragma once
#include "common/bytes.h"
#include "hub/motion/attitude/heading_filter.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/samples.h"

struct VisualLocalization;

class DeviceMotionClient {
 public:
  virtual void publishReport(std::span<const std::byte> report, u64 time) = 0;
  // These functions are for clients within this image. A client has to set the flags below to receive the calls.
  virtual void on_motion(const LowRateDeviceMotionSample&) {}
  virtual void on_high_rate_motion(const DeviceMotionSample&) {}
  bool needs_motion = false, needs_high_rate_motion = false;

 protected:
  ~DeviceMotionClient() = default;
};

class QVRHMXDMContainer {
 public:
  constexpr explicit QVRHMXDMContainer(const HeadingInputs& inputs) : inputs_(inputs), filter_(inputs) {}

  void activate();  // must be called when a new client has arrived

  void onAccel(const AccelerometerSample& sample, bool is_moving);
  // For each sample of the gyroscope, call onGyro(), HeadingInputs::onGyro() and report() in this order: onGyro() still
  // needs the previous sample from the inputs.
  void onGyro(Vector3 rate, u64 time);
  void report(u64 time);

  void on_quiescence(Quiescence state, u64 time) { filter_.predictQuiescent(state, time); }
  void on_magnetic_field(Vector3 field, u64 time);
  void onGyroBias(const GyroBiasRecord& record, bool is_first);
  // Must be called before the new calibration takes effect.
  void onCompassCalibration(const CompassCalibration& next);
  void onVisualLocalization(const VisualLocalization& seen);
  void onVehicleState(const MotionStateRecord& state);
  void onCourse(const CourseOverGround& course);

  u16 flags() const { return flags_; }
  bool needs_heading() const { return client && has_heading; }

  DeviceMotionClient* client = nullptr;
  bool is_reporting = false;  // reports are sent to the host; the gyroscope must then run continuously
  bool saves_gyroscope = true;
  bool uses_visual_localization = false;
  bool has_heading = true;
  bool uses_vehicle_course = false;

 private:
  void set_flag(u16 flag, bool is_set) { flags_ = static_cast<u16>(is_set ? flags_ | flag : flags_ & ~flag); }
  void set_event_flag(u16 flag, bool has_happened) { flags_ |= has_happened ? flag : 0; }
  HeadingReport make_heading_report();

  const HeadingInputs& inputs_;
  QVRHeadingFilter filter_;
  u16 flags_ = 0;
};
