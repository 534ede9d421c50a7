// Records that sensors publish. Fixed-point numbers have 16 fractional bits.
#pragma once
#include <array>

#include "common/types.h"

constexpr u32 kSensorUsagePage = 0xFF00;  // usage page, by which a sensor is found
enum SensorUsage : u32 {
  kAccelerometerUsage = 3,
  kLightUsage = 4,
  kTemperatureUsage = 5,
  kGyroscopeUsage = 9,
  kCompassUsage = 10,
  kTemperatureBatchUsage = 85,
};
constexpr u32 kEnvironmentUsagePage = 0x20;
enum EnvironmentUsage : u32 { kPressureUsage = 0x31, kOrientationUsage = 0x8A };

constexpr float from_q16(s32 value) { return static_cast<float>(value) / 65536; }
constexpr s32 to_q16(double value) { return static_cast<s32>(value * 65536); }

// Sample of an accelerometer, gyroscope or magnetometer. The z axis points out of the display. If the crown is on the
// right, x points to the display's right edge and y to its upper edge; otherwise the watch is worn upside down.
// Accelerometers measure in the direction of gravity: a watch that lies on its back has z = -1 g.
struct [[gnu::packed]] HMX_motion_sample {
  u16 number;       // counts all samples of the sensor, including those without a client
  u32 event;        // 1: an accelerometer's threshold was exceeded
  s32 x, y, z;      // in g, degrees per second, or microtesla
  s32 temperature;  // in degrees Celsius
};
static_assert(sizeof(HMX_motion_sample) == 22);

// If any client requests a new latency or interval, the barometer restarts. Up to 14 samples that wait in the chip are
// then lost.
struct [[gnu::packed]] HMX_pressure_sample {
  u16 number;
  u32 pressure;     // in kilopascal
  s32 temperature;  // in degrees Celsius
};
static_assert(sizeof(HMX_pressure_sample) == 10);

// The sensor begins each measurement right after the previous sample, so the temperature is almost one report interval
// older than `time`, and than the time in the report's header.
struct [[gnu::packed]] HMX_temperature_sample {
  u16 number;
  s32 temperature;  // in degrees Celsius
  u64 time;         // in microseconds
};
static_assert(sizeof(HMX_temperature_sample) == 14);

struct [[gnu::packed]] HMX_light_sample {
  u32 channels;  // raw values of the chip
  u16 lux;
};
static_assert(sizeof(HMX_light_sample) == 6);

using HMX_adc_sample = s16;  // 32768 counts are 2048 mV at the converter's input

enum HMX_orientation_report : u8 {  // the device's axis along which gravity acts
  kUnknownOrientation = 0,
  kNoAxis = 1,  // the y axis or no dominant axis: the report does not distinguish them
  kNegativeX = 4,
  kPositiveX = 5,
  kNegativeZ = 6,
  kPositiveZ = 7,
};

struct HMX_wake_report {
  u8 id = 1, value = 1;
};

// Report of the service "temp-service". The host requests it with kSetReport and two bytes. {2, 0} selects a
// temperature every 5 seconds, {2, 1} every second; this is refused while a source is on. Then {3, mask} switches the
// sources on: bit 0 the package, bit 1 the radio, bit 2 the system management controller. A batch is sent when it is
// full, and when the mask changes. The temperatures are older than their times, like those of HMX_temperature_sample.
struct [[gnu::packed]] HMX_temperature_batch {
  struct [[gnu::packed]] Entry {
    u32 time;  // in ticks since the first entry
    u32 value;
  };
  u8 source;       // 0x32: the package, 0x33: the radio, 0x34: the controller
  u64 start;       // in ticks
  u32 has_errors;  // bit 0: the batch contains errors
  u16 number;
  u8 is_fast;
  u8 count;
  std::array<Entry, 16> entries;
};
static_assert(sizeof(HMX_temperature_batch) == 145);

// Values of a sensor's state report: whether the sensor delivers single samples or batches.
enum HMX_sensor_state : u32 { kSingleSamples = 1, kBatches = 2 };

// A record in the memory in which the accelerometer stores samples for a process of the host. In a ping-pong buffer
// (hub/framework/services/client.h), `type` is kInternalAccelerationSample, and `time` is 0x7FFF'FFFF'FFFF'FFFF, since
// the buffer's own header contains the time.
struct [[gnu::packed]] HMX_sample_ring_record {
  u32 type;
  u64 time;  // in microseconds
  HMX_motion_sample sample;
};
static_assert(sizeof(HMX_sample_ring_record) == 34);
