// Inputs of the attitude filters from the accelerometer and the gyroscope, in radians, g and microseconds.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/vector_window.h"

constexpr float kMaxRotationRate = 27.92f;  // the gyroscope's range in radians a second
// A sample with a larger component than this, in g, counts as a strong acceleration (kStrongAcceleration).
constexpr float kMaxAcceleration = 6.4f;

// After a longer gap in the samples, in microseconds, the attitude is determined again: while the chip was suspended or
// did not answer, the device may have turned in any direction. Gaps of up to 125 ms are normal when a client switches
// the gyroscope on while the device rests.
constexpr u64 kMaxInertialSampleGap = 250'000;

// Says whether the gyroscope is off because the device rests, and what has switched it off: `engine` is
// QVRHMXDeviceMotion6, `controller` is QVRHMXDMProvider.
enum class Quiescence : u8 { in_motion, engine, controller };

class QVRHMXDMInputs {
 public:
  constexpr QVRHMXDMInputs() = default;

  void start();  // discards all earlier samples, for new clients
  void reset();  // resets everything that comes from the gyroscope

  void onAccel(Vector3 acceleration, u64 time);
  void onGyro(Vector3 rate, u64 time);
  // Stores the gyroscope's bias. Returns whether the bias was unknown before; the caller must then start the attitude
  // filters.
  bool onGyroBias(const GyroBiasRecord& record);
  void applyVehicleState(const MotionStateRecord& state) { inVehicle = state.sessionStart; }
  void setGyroInterval(u32 microseconds);

  // These functions are used while the gyroscope is off because the device rests.
  void enterGyroOff(Quiescence state);
  void markQuiescent(Quiescence state, u64 time);

  bool isStaticByAccel() const;
  float jerk() const;  // change of the acceleration over the last four samples

  VectorWindow<16> accelRing;
  QVRLowPassFilter3 gravityLowPass;
  // The accelerometer's last but one sample, rotated by the movement that the gyroscope has measured since then.
  Vector3 alignedAccel;
  bool alignedAccelValid = false;

  QVRRingBuffer<float, 32> rateWindow;     // speeds of rotation, stored at most 200 times a second
  u32 numSamplesForPartialGyroStats = 32;  // number of the newest entries of `rateWindow` that are used
  u64 lastGyroTime = 0;
  Vector3 rotationRate, previousGyro;  // `rotationRate` without the bias, `previousGyro` with the bias
  bool biasValid = false;
  Vector3 bias, biasVariance = kUnknownBias;
  Quiescence gyroOffMode = Quiescence::in_motion;  // what has switched the gyroscope off; in_motion: it is on
  // Set if the device is in a vehicle, or in another environment that shakes it for a long time.
  bool inVehicle = false;

 private:
  struct Rotation {
    u64 time = 0;
    Vector3 rate;
  };
  static constexpr Vector3 kUnknownBias{0.0005f, 0.0005f, 0.0005f};

  void align_samples();

  QVRRingBuffer<Rotation, 5> rotations_;
  Vector3 previous_acceleration_;
  u64 previous_acceleration_time_ = 0;
  u32 rotation_decimation_ = 1, rotations_until_window_ = 1;
};
