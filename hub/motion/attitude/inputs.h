// What attitude filters know of the device from its accelerometer and its gyroscope. Radians, g, microseconds.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/vector_window.h"

constexpr float kFastestRotation = 27.92f;      // that the gyroscope can tell, radians a second
constexpr float kStrongestAcceleration = 6.4f;  // that counts as undisturbed

// How the device rests while its gyroscope is off.
enum class Quiescence : u8 { in_motion, engine, controller };

class QVRHMXDMInputs {
 public:
  constexpr QVRHMXDMInputs() = default;

  void start();  // with new listeners: as if nothing had been felt yet
  void reset();  // what comes from the gyroscope

  void onAccel(Vector3 acceleration, u64 time);
  void onGyro(Vector3 rate, u64 time);
  // Whether it has become known: no filter has followed the device until now.
  bool onGyroBias(const GyroBiasRecord& record);
  void applyVehicleState(const MotionStateRecord& state) { inVehicle = state.sessionStart; }
  void setGyroInterval(u32 microseconds);

  // While the gyroscope is off, because the device rests.
  void enterGyroOff(Quiescence state);
  void markQuiescent(Quiescence state, u64 time);

  bool isStaticByAccel() const;
  float jerk() const;  // over the last four samples

  VectorWindow<16> accelRing;
  QVRLowPassFilter3 gravityLowPass;
  Vector3 alignedAccel;  // the last but one, as it would be at the gyroscope's newest sample
  bool alignedAccelValid = false;

  QVRRingBuffer<float, 32> rateWindow;     // how fast the device turns, at most 200 times a second
  u32 numSamplesForPartialGyroStats = 32;  // the newest of them
  u64 lastGyroTime = 0;
  Vector3 rotationRate, previousGyro;  // without and with the bias
  bool biasValid = false;
  Vector3 bias, biasVariance = kUnknownBias;
  Quiescence gyroOffMode = Quiescence::in_motion;  // this one: the gyroscope runs
  bool inVehicle = false;                          // or something else that shakes it for long

 private:
  struct Rotation {
    u64 time = 0;
    Vector3 rate;
  };
  static constexpr Vector3 kUnknownBias{0.0005f, 0.0005f, 0.0005f};

  void align();

  QVRRingBuffer<Rotation, 5> rotations_;
  Vector3 previous_acceleration_;
  u64 previous_acceleration_time_ = 0;
  u32 rotation_decimation_ = 1, rotations_until_window_ = 1;
};
