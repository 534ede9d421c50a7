// What the activity algorithms tell the other modules and the host.
#pragma once
#include <cstddef>

#include "common/durations.h"
#include "hub/motion/activity/activity_code.h"

// Whoever is not felt for longer than that may have done anything meanwhile: the accelerometer may be suspended.
constexpr u64 kLongestAbsence = 5 * kSecond;

struct MotionStateRecord {
  u32 activityCode = 0;
  u8 valid = 0;                       // 2: something was classified
  u8 mounted = 0, mounted_valid = 0;  // in a vehicle; nobody finds it out yet
  u8 unused = 0;
  u8 fastTravel = 0;
  u8 moving = 0;
  u8 posture = 0;  // 1: the arm hangs or swings as it does while one stands
  u8 unused2[5]{};
  u64 classifyTime = 0;  // microseconds
  u8 unused3[5]{};
  u8 simulated_state = 0, unused4 = 0, simulated_posture = 0;  // 2 if the host says what the wearer does
  u8 unused5[12]{};
  u32 sessionCode = 0;  // a workout seems to have begun
  u64 sessionStart = 0, sessionReportTime = 0;
  u8 subStateKind = 0, subStateReason = 0;
  u16 lightAverage = 0xFFFF;  // lux; nobody has measured it
  u32 unused6 = 0;
};
static_assert(sizeof(MotionStateRecord) == 72 && offsetof(MotionStateRecord, sessionCode) == 44);

struct TimedMotionState {
  u64 time = 0;  // of the newest sample
  MotionStateRecord state;
};
static_assert(sizeof(TimedMotionState) == 80);

struct ActivityResult {
  u64 time = 0;  // of the newest sample
  MotionStateRecord state;

  // What the forearm does.
  float rhythm = 0;                     // Hz; 0: none
  float tilt = 0;                       // radians above the horizon
  float slow_swing = 0, slow_rate = 0;  // of less than 0.8 Hz: g from peak to peak, Hz
  float walking_band = 0;               // 2 to 4 Hz, of all axes
  float forearm_band = 0, fast_forearm_band = 0;
  u32 has_forearm = 0;  // 1: these are known
  u8 posture = 0;
  u8 unused[7]{};
};
static_assert(sizeof(ActivityResult) == 120 && offsetof(ActivityResult, has_forearm) == 108);

struct StepRecord {
  u32 totalSteps = 0;
  u8 strideAverage = 0;  // centimetres
  u8 energyClass = 0;
  u16 unused = 0;
  float calibratedPace = 0;  // seconds for a metre
  float totalSteppingSeconds = 0;
  u32 new_steps = 0;  // since the last record
  u8 falseStepFlags = 0;
  u8 withdrawnSteps = 0;
  u16 unused2 = 0;
  u64 period_start = 0, firstStepTime = 0, period_end = 0, time = 0;  // microseconds
  float calibratedCadence = 0;                                        // steps a second
  float sum50_level = 0, y_soft50_level = 0;                          // how strongly somebody steps
  u32 unused3 = 0;
};
static_assert(sizeof(StepRecord) == 72);

// For the host, if it asks.
struct [[gnu::packed]] ActivityDiagnostics {
  u8 code = 56;
  u8 could_cycle;
  u16 unused = 0;
  float forearm, vertical90, cycles_now, high_energy, cycles, vertical;
};
static_assert(sizeof(ActivityDiagnostics) == 28);
