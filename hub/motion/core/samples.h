// Entries of the channels: sensor samples in the units that the algorithms use. Times are in microseconds.
#pragma once
#include "hub/motion/maths/quaternion.h"

constexpr u64 time_difference(u64 a, u64 b) { return a > b ? a - b : b - a; }

struct AccelerometerSample {
  Vector3 acceleration;  // in g; at rest it points down: (0, 0, -1) for a device that lies on its back
  u64 time;
};

struct GyroscopeSample {
  Vector3 rate;       // in degrees a second
  float temperature;  // of the chip, in degrees Celsius
  u64 time;
};

struct CompassSample {
  Vector3 field;  // in microtesla
  float fourth;   // a fourth value that the chip measures besides the field
  u64 time;
};

struct PressureSample {
  float pressure;     // in pascals
  float temperature;  // in degrees Celsius
  u64 time;
};

struct FilteredPressureSample {  // from one of the pressure filters
  u64 time;
  float pressure;
};

struct LightSample {
  u64 time;
  u16 lux;
};

// Device motion at the gyroscope's sample rate.
struct DeviceMotionSample {
  QVRQuaternion attitude{0, 0, 0, 0};  // rotation from the device's frame to the reference frame
  Vector3 rotation_rate;               // in radians a second
  Vector3 user_acceleration;           // in g, without gravity
  u16 flags;
  u64 time;
};

// Device motion at the accelerometer's sample rate, even while the gyroscope is off.
struct LowRateDeviceMotionSample {
  QVRQuaternion attitude{0, 0, 0, 0};
  Vector3 rotation_rate, user_acceleration;
  u64 time;
  u8 gyroscope_is_off, is_moving;
};

struct VerticalMotionSample {
  float altitude;             // in metres
  float speed, acceleration;  // upwards, in m/s and m/s^2
  float bias;                 // bias of the accelerometer
  float pressure;             // filtered, in pascals
  float covariance[16];       // covariance matrix of altitude, speed, acceleration and bias
  u64 time;
};
static_assert(sizeof(DeviceMotionSample) == 56 && sizeof(LowRateDeviceMotionSample) == 56);
static_assert(sizeof(VerticalMotionSample) == 96);
