// States and types of wrist gestures, and the memory of their detection.
#pragma once
#include "hub/motion/maths/vector.h"

enum class GestureState : u8 {
  none,
  raised = 2,  // the arm was raised, but not held for long enough yet
  held = 3,    // raised for long enough, or forced by the host; in mode kMotionBursts: a burst of motion
  abandoned,   // the arm was lowered before the gesture was held
  lowered,
};
enum class GestureType : u8 {
  none,
  small_raise,
  medium_raise,
  large_wrist_raise,
  wrist_raise_by_gyroscope,
  forced,
  motion_burst = 7,
  wrist_raise_during_workout
};

enum GestureMode : u8 {
  kWristRaises,             // detected by the direction of gravity
  kWristRaisesByGyroscope,  // detected by the gyroscope
  kMotionBursts,            // detects any motion
};

struct GestureLimits {
  float hold_window;                             // in seconds
  float rise_needed, rise_needed_low, rise_cap;  // in degrees
  float roll_pitch, raised_pitch, pitch_margin;  // in degrees
  float shape_slack, shape_balance;              // in g: smallest changes of gravity's direction in a raise
  float y_limit, x_limit, x_upper;               // in g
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

// The arm's position before it was raised, and when it was raised and lowered, in microseconds (0: not yet).
struct ArmPosture {
  // The comments describe a watch on the right wrist. On the left wrist, the x axis has the opposite direction, so that
  // the first two classes are exchanged. Raises are recognised equally well on both wrists. If the arm hung down, a
  // held wrist is reported 0.07 s earlier on the left, and a lowered one 0.2 s later.
  enum Class : u32 {
    kRaisedForearm,  // the forearm is vertical, with the hand above the elbow
    kHanging,        // the arm hangs down
    kTilted,
    kSlightlyTilted,
    kNotTilted,
    kUnknown,
  };

  u64 raise_began = 0, raise_confirmed = 0, lowered = 0;
  Vector3 start_recent;
  Class kind = kUnknown;
  float rise_threshold = 0;  // in degrees
  Vector3 gravity{100, 100, 100};
  float pitch = 0;
  float raise_pitch = 180;  // pitch of the watch's face at the start of the raise
  float angle = 0;          // rotation of the arm as measured by the gyroscope

  bool is_valid() const { return gravity.x < 100; }
  bool is_raise_pending() const {
    return (raise_began && raise_began > raise_confirmed) || (raise_confirmed && raise_confirmed > lowered);
  }
  // Returns whether the arm hangs down; `tilt` is in degrees. The criterion is stricter from the start of a raise until
  // the arm is lowered.
  bool is_hanging(Vector3 v, float tilt) const {
    return v.x <= -0.5f ||
           (!is_raise_pending() && v.y < -0.05f && tilt > 55 && v.x < -0.4f && v.x + v.y < -1);
  }
  bool is_roughly_level() const { return kind == kSlightlyTilted || kind == kNotTilted; }
};

// The detector's state between two samples.
struct GestureDetectorState {
  GestureState state = GestureState::none;
  GestureType type = GestureType::none;
  u32 evidence = 0;  // counter of evidence for a raise
  ArmPosture posture, saved;

  bool face_up = false;      // whether the face was up at the start of the raise
  bool partly_up = false;    // the arm was already partly raised before the gesture
  bool recent_peak = false;  // the y axis had its maximum within the last quarter of a second
  u64 level_since = 0;       // when the watch's face became level during this raise
  // Only used in activity sessions, in which the gyroscope has to confirm each raise: when the unconfirmed raise was
  // found; 0: there is none.
  u64 candidate_since = 0;

  void snapshot(u64 now, Vector3 recent, bool save) {
    if (save) saved = posture;
    posture.raise_began = saved.raise_began = now;
    posture.start_recent = saved.start_recent = recent;
  }
  void decrease_evidence() { evidence -= evidence > 0; }
  bool is_arm_up() const { return state == GestureState::raised || state == GestureState::held; }
};
