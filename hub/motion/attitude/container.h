// One estimate of the device's motion for one client: an attitude filter of its own, and what has happened to it since
// the client was last told.
#pragma once
#include "common/bytes.h"
#include "hub/motion/attitude/heading_filter.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/samples.h"

struct VisualLocalization;

class DeviceMotionClient {
 public:
  virtual void publishReport(std::span<const std::byte> report, u64 time) = 0;
  // For clients in this image, which say so.
  virtual void take_motion(const SlowDeviceMotionEntry&) {}
  virtual void take_fast_motion(const DeviceMotionEntry&) {}
  bool takes_motion = false, takes_fast_motion = false;

 protected:
  ~DeviceMotionClient() = default;
};

class QVRHMXDMContainer {
 public:
  constexpr explicit QVRHMXDMContainer(const HeadingInputs& inputs) : inputs_(inputs), filter_(inputs) {}

  void activate();  // for a client that has just come

  void onAccel(const AccelerometerEntry& sample, bool is_moving);
  void onGyro(Vector3 rate, u64 time);  // before the inputs have it
  void report(u64 time);                // and after
  void on_quiescence(Quiescence state, u64 time) { filter_.predictQuiescent(state, time); }
  void on_magnetic_field(Vector3 field, u64 time);
  void onGyroBias(const GyroBiasRecord& record, bool is_first);
  void onCompassCalibration(const CompassCalibration& next);  // before it is in force
  void onVisualLocalization(const VisualLocalization& seen);
  void onVehicleState(const MotionStateRecord& state);
  void onCourse(const CourseOverGround& course);

  u16 flags() const { return flags_; }
  bool wants_heading() const { return client && has_heading; }

  DeviceMotionClient* client = nullptr;
  bool is_reporting = false;  // to the host, for whom the gyroscope runs always
  bool saves_gyroscope = true;
  bool uses_visual_localization = false;
  bool has_heading = true;
  bool follows_vehicles = false;

 private:
  void note(u16 flag, bool is_set) { flags_ = static_cast<u16>(is_set ? flags_ | flag : flags_ & ~flag); }
  void note_event(u16 flag, bool has_happened) { flags_ |= has_happened ? flag : 0; }
  HeadingReport heading_report();

  const HeadingInputs& inputs_;
  QVRHeadingFilter filter_;
  u16 flags_ = 0;
};
