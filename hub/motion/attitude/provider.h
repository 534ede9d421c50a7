// Computes device motion from the samples of accelerometer, gyroscope and compass. The gyroscope runs only while the
// device moves, unless a client needs it continuously. Without a client, all sensors are off.
#pragma once
#include "hub/motion/attitude/container.h"
#include "hub/motion/attitude/field_monitor.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/gesture/protocol.h"

class QVRHMXDMProvider final : public QVRMotionModule {
 public:
  constexpr QVRHMXDMProvider() = default;
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override;

  // Returns the run loop on which this module and its clients run, or null before the system is ready.
  RunLoop* run_loop() const { return run_loop_; }
  // Must be called after each change of `container.client` or of a setting in `container`.
  void updateModes();
  // Sets how late samples of the gyroscope and of the compass may arrive, in microseconds. The core wakes less often if
  // many samples arrive at once.
  void set_max_latency(u32 latency);

 private:
  enum class GyroMode : u8 { off, while_moving, always_on };

  void onAccel(const AccelerometerSample& sample);
  void onGyro(const GyroscopeSample& sample);
  void onCompass(const CompassSample& sample);
  void onGyroBias(const GyroBiasRecord& record);
  void onCompassCalibration(const CompassCalibration& calibration);
  void onVisualLocalization(const VisualLocalization& seen);
  void onVehicleState(const ActivityResult& activity);
  void onCourse(const CourseOverGround& course) { container.onCourse(course); }
  void onDeviceOrientation(const WristOrientation& worn) { inputs_.headingFlip = worn.crown; }

  GyroMode required_mode() const;
  void update_gyroscope_mode();
  void stop_gyroscope();

  RunLoop* run_loop_ = nullptr;
  GyroMode gyro_mode_ = GyroMode::off;
  bool has_compass_client_ = false;
  u32 motion_countdown_ = 0;  // accelerometer samples until the gyroscope is switched off for lack of motion
  HeadingInputs inputs_;
  MagneticFieldMonitor field_{inputs_};

  ChannelReader<AccelerometerSample> acceleration_{channels::accelerometer};
  ChannelReader<GyroscopeSample> rotation_{channels::raw_gyroscope};
  ChannelReader<CompassSample> compass_{channels::compass};
  Subscription<GyroBiasRecord> gyro_bias_{topics::gyro_bias};
  Subscription<CompassCalibration> calibration_{topics::compass_calibration};
  Subscription<VisualLocalization> localization_{topics::visual_localization};
  Subscription<ActivityResult> activity_{topics::stateGroup};
  Subscription<CourseOverGround> course_{topics::course};
  Subscription<WristOrientation> wrist_{topics::wrist};

 public:
  QVRHMXDMContainer container{inputs_};
};

extern QVRHMXDMProvider device_motion_provider;
