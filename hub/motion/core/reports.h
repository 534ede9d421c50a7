// Reports of the motion service to the host. Each begins with its code. Modules define further reports of their own.
// Times of type u64 are in microseconds.
#pragma once
#include "hub/motion/maths/vector.h"

struct [[gnu::packed]] PackedVector3 {
  float x, y, z;
};
constexpr PackedVector3 to_packed_vector(Vector3 v) { return {v.x, v.y, v.z}; }

struct [[gnu::packed]] PingReport {
  u8 code = 1;
  u32 value;
  u8 unused[3]{};
};

struct [[gnu::packed]] ShortReport {
  enum Code : u8 {
    kBadConfiguration = 6,
    kWakeRequest = 8,  // the reason why the host was woken; `value`: a WakeReason (service.h)
    kFallState = 13,   // never sent by this image
    // Sent in the workouts 17 and 18, which are often interrupted, if step reports are on. `value`: 0 the workout has
    // ended, 1 it has just begun, 2 the wearer has a break, 3 the steps have stopped, 4 the wearer is active.
    kStillness = 28,
    kSki = 34,  // `value`: a QVRSkiElevationRateTracker::Result (elevation/ski_tracker.h)
    kRecordingEnds = 35,
    kRecordingBegins = 48,
  };
  Code code;
  u8 value = 0, second = 0;
  u8 unused[5]{};
};

// Reports that an alarm has fired which the host had armed.
struct [[gnu::packed]] MotionAlarmReport {
  u8 code = 5;
  u8 is_host_awake;
  u8 unused[2]{};
  u32 trigger;
  u64 held = 0;  // how long the alarm's condition has been true, in microseconds
};

// Reports an alarm of the stand reminder.
struct [[gnu::packed]] SedentaryReport {
  u8 code = 20;
  s16 time_to_period_start;  // in seconds; negative, since the period has already started
  u8 type;                   // a QVRSedentaryAlarmRecord::Type (context/sedentary_alarm.h)
  u8 wakes;
  u8 unused[3]{};
};

struct [[gnu::packed]] ActivityReport {
  u8 code = 3;
  u8 is_valid;                // 0 until the first activity is classified
  u8 mounted, mounted_valid;  // whether the watch is mounted in a vehicle
  u32 activity;               // an ActivityCode (activity/activity_code.h)
  u8 unused1 = 0;
  u8 travels_fast, is_moving;
  u8 unused2 = 0;
  u32 number;
  u64 now;
  u64 classified;  // time of the last classification
  u32 unused3 = 0;
  u8 simulated_state;
  u8 unused4 = 0;
  u8 has_forearm, posture;
  float rhythm, tilt, slow_swing, slow_rate;
  float walking_band, forearm_band, fast_forearm_band;
  u64 unused5 = 0;
  u32 unused6 = 0;
  // A workout that the wearer has probably begun without starting it on the watch. `session` is its activity; 0: none.
  // Each new workout wakes the host. A run is a new workout after each pause of a few seconds, for example at a traffic
  // light. A bicycle ride is reported again every 59 seconds, and a walk every 12 minutes, which also wakes the host.
  // While the host has set a workout (ActivitySession), these fields are 0. The detection starts anew when the host ends
  // that workout.
  u64 session_start, session_reported;
  u32 session;
  u8 simulated_posture;
  // Grade of a young wearer's movement (1: moderate, 2: vigorous, 3: hardly any movement) and its reason; see
  // activity/sub_state.h.
  u8 kind, reason;
  // The latest measured value in lux, at most 18,000. It can be old if the sensor is off. 0xFFFF: not measured yet.
  u16 light;
};

// Sent every 2.56 seconds, even at rest. While the host sleeps, these reports fill the history ring in about half an
// hour, and the host is then woken to read it.
struct [[gnu::packed]] StepReport {
  u8 code = 4;
  u8 stride;  // in centimetres
  u8 energy;
  u8 unused1 = 0;
  u32 steps;                   // total since the image was started
  u32 floors_up, floors_down;  // on foot
  // In centimetres, from all changes of the air pressure. They therefore include lifts and the weather, also while the
  // barometer was off because the wearer rested.
  u32 ascended, descended;
  u32 number;  // number of earlier reports
  // `pace`: the wearer's usual pace in seconds for a metre, 0: unknown; `seconds`: total duration of all steps,
  // including regular movements that were too weak to count as steps
  float pace, seconds;
  u8 new_steps;         // since the previous report
  u8 false_step_flags;  // reasons to doubt the steps; see QVRFalseStepFilter::Flags
  u8 withdrawn_steps;   // number of false steps that are not included in `steps`
  u8 unused2 = 0;
  float cadence;         // in steps a second
  u32 since_first_step;  // time since the start of the new steps, in microseconds
  // After a minute of rest, the following values are no longer updated: each report repeats the last ones until the
  // wearer moves again.
  s8 climb_direction;  // 1: up, -1: down
  u16 climb_flags;
  s16 temperature;  // in tenths of a degree Celsius; 0x7FFF: unknown
  // In pascals; a range of -1 is unknown, and a pressure of 0 means that there was none since the previous report.
  float pressure_range, pressure;
  u32 unused3 = 0;
};

struct [[gnu::packed]] UserProfileReport {
  u8 code = 21;
  u8 first;
  u8 second[4];
  u8 unused[2]{};
  u8 body[32];
  float reserved1, reserved2;
};

struct [[gnu::packed]] CalibrationReport {
  u8 code = 24;
  u8 source, resets, agrees_with_history, is_host_awake;
  PackedVector3 offset, scale, gravity;
  float confidence, residual, coverage_or_spread, radius_error, variance;
  float newest, lowest, highest, mean;
};

struct [[gnu::packed]] VersionReport {
  u8 code = 27;
  char version[111];
  char identity[16];
};

struct [[gnu::packed]] BasebandSpeedReport {
  u8 code = 33;
  u32 speed;
  u8 unused[3]{};
};

static_assert(sizeof(PingReport) == 8 && sizeof(ShortReport) == 8 && sizeof(BasebandSpeedReport) == 8);
static_assert(sizeof(SedentaryReport) == 8 && sizeof(MotionAlarmReport) == 16 && sizeof(StepReport) == 65 &&
              sizeof(UserProfileReport) == 48);
static_assert(sizeof(CalibrationReport) == 77 && sizeof(VersionReport) == 128);
static_assert(sizeof(ActivityReport) == 105);
