// What the channels carry: what sensors feel, in the units of the algorithms. Times are microseconds.
#pragma once
#include "hub/motion/maths/quaternion.h"

constexpr u64 time_apart(u64 one, u64 other) { return one > other ? one - other : other - one; }

struct AccelerometerEntry {
  Vector3 acceleration;  // g, along gravity: (0, 0, -1) for a device that lies on its back
  u64 time;
};

struct GyroscopeEntry {
  Vector3 rate;       // degrees a second
  float temperature;  // of the chip, degrees Celsius
  u64 time;
};

struct CompassEntry {
  Vector3 field;  // microtesla
  float fourth;   // what the chip says besides
  u64 time;
};

struct PressureEntry {
  float pressure;     // pascals
  float temperature;  // degrees Celsius
  u64 time;
};

struct CleanPressureEntry {  // of one of the filters
  u64 time;
  float pressure;
};

struct LightEntry {
  u64 time;
  u16 lux;
};

// At the gyroscope's rate.
struct DeviceMotionEntry {
  QVRQuaternion attitude{0, 0, 0, 0};  // from the device to the reference frame
  Vector3 rotation_rate;               // radians a second
  Vector3 user_acceleration;           // g, without gravity
  u16 flags;
  u64 time;
};

// At the accelerometer's rate, also while the gyroscope rests.
struct SlowDeviceMotionEntry {
  QVRQuaternion attitude{0, 0, 0, 0};
  Vector3 rotation_rate, user_acceleration;
  u64 time;
  u8 gyroscope_is_off, is_moving;
};

struct VerticalMotionEntry {
  float altitude;             // metres
  float speed, acceleration;  // upwards
  float bias;                 // of the accelerometer
  float pressure;             // pascals, without noise
  float covariance[16];       // of the first four
  u64 time;
};
static_assert(sizeof(DeviceMotionEntry) == 56 && sizeof(SlowDeviceMotionEntry) == 56);
static_assert(sizeof(VerticalMotionEntry) == 96);
