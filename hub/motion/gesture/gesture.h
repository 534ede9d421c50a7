// What a wrist does that wants to be looked at, and what is remembered of it.
#pragma once
#include "hub/motion/maths/vector.h"

enum class GestureState : u8 {
  none,
  raised = 2,  // just now
  held = 3,    // for long enough; also when the host says so, and during a burst of motion
  abandoned,   // before it was held
  lowered,
};
enum class GestureType : u8 { none, small, ordinary, large, with_gyroscope, forced, burst = 7, in_session };

enum GestureMode : u8 {
  kRaises,             // told from how gravity turns
  kRaisesWhileActive,  // told from the gyroscope
  kBursts,             // any motion
};

struct GestureLimits {
  float hold_window;                             // seconds
  float rise_needed, rise_needed_low, rise_cap;  // degrees
  float roll_pitch, raised_pitch, pitch_margin;  // degrees
  float shape_slack, shape_balance;              // g
  float y_limit, x_limit, x_upper;               // g
};
constexpr GestureLimits kGestureLimits[] = {
    {.hold_window = 0.2f,
     .rise_needed = 75,
     .rise_needed_low = 60,
     .rise_cap = 40,
     .roll_pitch = 45,
     .raised_pitch = 25,
     .pitch_margin = 45,
     .shape_slack = 0.3f,
     .shape_balance = 0.5f,
     .y_limit = 0.4f,
     .x_limit = 0.375f,
     .x_upper = 0.5f},
    {.hold_window = 0.15f,
     .rise_needed = 70,
     .rise_needed_low = 50,
     .rise_cap = 30,
     .roll_pitch = 50,
     .raised_pitch = 15,
     .pitch_margin = 30,
     .shape_slack = 0.275f,
     .shape_balance = 0.4f,
     .y_limit = 0.5f,
     .x_limit = 0.4f,
     .x_upper = 0.6f},
};

// How the arm was held before it rose. Times are microseconds, 0: never.
struct ArmPosture {
  enum Class : u32 {
    kAlong,    // the forearm points up or down
    kHanging,  // it hangs
    kSlanting,
    kSlightlySlanting,
    kLevel,
    kUnknown,
  };

  u64 raise_began = 0, raise_confirmed = 0, lowered = 0;
  Vector3 start_recent;
  Class kind = kUnknown;
  float rise_threshold = 0;  // degrees
  Vector3 gravity{100, 100, 100};
  float pitch = 0;
  float raise_pitch = 180;  // where the raise began
  float angle = 0;          // by which the gyroscope has seen it turn

  bool exists() const { return gravity.x < 100; }
  bool is_raise_pending() const {
    return (raise_began && raise_began > raise_confirmed) || (raise_confirmed && raise_confirmed > lowered);
  }
  // At a tilt in degrees. While a raise is pending, only what is clear counts.
  bool is_hanging(Vector3 v, float tilt) const {
    return v.x <= -0.5f ||
           (!is_raise_pending() && v.y < -0.05f && tilt > 55 && v.x < -0.4f && v.x + v.y < -1);
  }
  bool is_lying() const { return kind == kSlightlySlanting || kind == kLevel; }
};

// What is known between two samples.
struct GestureMemory {
  GestureState state = GestureState::none;
  GestureType type = GestureType::none;
  u32 evidence = 0;  // for a raise
  ArmPosture posture, saved;

  bool face_up = false;      // when the raise began
  bool partly_up = false;    // as much of it was done before
  bool recent_peak = false;  // of y, within the last quarter of a second
  u64 level_since = 0;       // the face, during this raise
  u64 candidate_since = 0;   // during an activity session, in the gyroscope's time

  void snapshot(u64 now, Vector3 recent, bool save) {
    if (save) saved = posture;
    posture.raise_began = saved.raise_began = now;
    posture.start_recent = saved.start_recent = recent;
  }
  void lose_evidence() { evidence -= evidence > 0; }
  bool is_up() const { return state == GestureState::raised || state == GestureState::held; }
};
