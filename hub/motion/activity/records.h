// Results of the activity algorithms for other modules and for the host.
#pragma once
#include <cstddef>

#include "common/durations.h"
#include "hub/motion/activity/activity_code.h"

// After a longer gap in the samples, history is discarded: the accelerometer may have been suspended, and the wearer
// may have changed the activity during that time.
constexpr u64 kMaxSampleGapTime = 5 * kSecond;

struct MotionStateRecord {
  u32 activityCode = 0;
  u8 valid = 0;  // 0 until the first activity is classified, then 2
  // Whether the watch is mounted in a vehicle. This is not detected: `mounted` is always 0, and `mounted_valid` is 2
  // while the host simulates an activity, otherwise 0.
  u8 mounted = 0, mounted_valid = 0;
  u8 unused = 0;
  u8 fastTravel = 0;
  u8 moving = 0;
  u8 posture = 0;  // 1: the arm hangs down or swings, so the wearer is probably standing
  u8 unused2[5]{};
  u64 classifyTime = 0;  // in microseconds
  u8 unused3[5]{};
  u8 simulated_state = 0, unused4 = 0, simulated_posture = 0;  // 2 while the host simulates an activity
  u8 unused5[12]{};
  u32 sessionCode = 0;  // the workout that has probably begun
  u64 sessionStart = 0, sessionReportTime = 0;
  u8 subStateKind = 0, subStateReason = 0;
  u16 lightAverage = 0xFFFF;  // in lux; 0xFFFF: not measured
  u32 unused6 = 0;
};
static_assert(sizeof(MotionStateRecord) == 72 && offsetof(MotionStateRecord, sessionCode) == 44);

struct TimedMotionState {
  u64 time = 0;  // time of the newest sample
  MotionStateRecord state;
};
static_assert(sizeof(TimedMotionState) == 80);

struct ActivityResult {
  u64 time = 0;  // time of the newest sample
  MotionStateRecord state;

  // These values describe the movement of the forearm.
  float rhythm = 0;                     // in Hz; 0: no rhythm
  float tilt = 0;                       // in radians above the horizontal plane
  float slow_swing = 0, slow_rate = 0;  // swings below 0.8 Hz: peak to peak in g, and frequency in Hz
  float walking_band = 0;               // energy from 2 to 4 Hz, all axes
  float forearm_band = 0, fast_forearm_band = 0;
  u32 has_forearm = 0;  // 1: the forearm's values are valid
  u8 posture = 0;
  u8 unused[7]{};
};
static_assert(sizeof(ActivityResult) == 120 && offsetof(ActivityResult, has_forearm) == 108);

struct StepRecord {
  u32 totalSteps = 0;
  u8 strideAverage = 0;  // in centimetres
  u8 energyClass = 0;
  u16 unused = 0;
  float calibratedPace = 0;  // in seconds for a metre
  float totalSteppingSeconds = 0;
  u32 new_steps = 0;  // since the previous record
  u8 falseStepFlags = 0;
  u8 withdrawnSteps = 0;
  u16 unused2 = 0;
  u64 period_start = 0, firstStepTime = 0, period_end = 0, time = 0;  // in microseconds
  float calibratedCadence = 0;                                        // in steps a second
  float sum50_level = 0, y_soft50_level = 0;                          // step strength on all axes, and on y
  u32 unused3 = 0;
};
static_assert(sizeof(StepRecord) == 72);

// Diagnostic data that is sent to the host at log level 2 and above.
struct [[gnu::packed]] ActivityDiagnostics {
  u8 code = 56;
  u8 could_cycle;
  u16 unused = 0;
  float forearm, vertical90, cycles_now, high_energy, cycles, vertical;
};
static_assert(sizeof(ActivityDiagnostics) == 28);
