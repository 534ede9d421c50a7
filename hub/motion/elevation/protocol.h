// Messages about altitudes between the host and this image. Each begins with its code. Times are in microseconds.
#pragma once
#include "common/types.h"

// Requests the vertical filter's altitude for HeightReport. The filter only runs if the host has sent GyroBiasFit
// (attitude/gyro_protocol.h) and the pressure sensor's property kPressureCompensation. The request ends when the host
// sleeps. If the filter starts during a run, the altitude can be wrong by 7 m in the first seven seconds, because the
// direction of gravity is not known yet.
struct [[gnu::packed]] RequestFilteredAltitude {
  static constexpr u8 kCommandCode = 39;
  u8 code = kCommandCode;
  u8 only_if_others_do;
};

// Starts or stops the detection of rides in a ski lift and of descents. It ends with its first report
// (ShortReport::kSki), which wakes the host. The arrival of the lift is reported about 20 seconds late, and nothing is
// reported in the first 46 seconds. The host should also set Configuration::pressure_always_on. Otherwise, the barometer
// is switched off after the skier has not moved for a minute, which looks like the arrival.
struct [[gnu::packed]] TrackSkier {
  static constexpr u8 kCommandCode = 26;
  u8 code = kCommandCode;
  u8 wish;  // a QVRSkiElevationRateTracker::Mode (ski_tracker.h)
};

struct [[gnu::packed]] ClimbReport {
  u8 code = 23;
  u64 now, same = now;
  // Total height that the wearer has climbed on foot, in centimetres. It grows whenever the wearer has climbed another
  // 2 m. A remainder of 1 to 2 m is added up to half a minute after the wearer begins to descend. A smaller remainder
  // may not count, so the total of several short climbs is too low.
  u32 climbed;
};

// Sent without a request, up to three times a second, while the host is awake and the barometer measures.
struct [[gnu::packed]] HeightReport {
  u8 code = 52;
  float pressure;  // smoothed; it belongs to `time`, which is 1.6 to 3 seconds before `now`
  u64 time;
  float temperature;
  // From the vertical filter. If it does not run, `altitude` is the largest float, and the other two values are 0.
  float filtered_pressure, altitude;
  u64 filter_time;
  u64 now;
};

// A climb or descent at a steady speed. Only sent while the vertical filter runs, and up to 80 seconds late. If the
// filter has stopped before, the report follows when the filter runs again. If the filter has started less than 20
// seconds before the climb, the beginning of the climb can be missing.
//
// The filter normally starts when the wearer walks. But while falls are detected or a young wearer's movements are
// graded, the host has to send RequestFilteredAltitude.
struct [[gnu::packed]] ElevationSegmentReport {
  u8 code = 50;
  u64 start, end, now;
  float slope, probability, altitude_change, residual;
  u8 is_valid_climb, is_big;
};

// Sent when the image has measured climbs for a while and stops requesting the gyroscope for this. Both durations
// include the time in which the gyroscope was off because the wearer rested.
struct [[gnu::packed]] GyroRunReport {
  u8 code = '7';
  u64 end, now;
  float total, duration;  // in seconds
  u8 has_exceeded_limit;
  u32 number;
};
static_assert(sizeof(ClimbReport) == 21 && sizeof(HeightReport) == 41);
static_assert(sizeof(ElevationSegmentReport) == 43 && sizeof(GyroRunReport) == 30);
