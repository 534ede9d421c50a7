// Simulated wrists of people who sometimes look at their watches.
#pragma once
#include <functional>
#include <vector>

#include "hub/sensors/wake/statistics.h"
#include "soc/hub/wrist.h"

enum class GazeDirection {
  away,
  moving,    // the arm begins to rise, or is lowered: either result of the model is right
  on_watch,  // or about to be: includes the second half of the movement that raises the arm
};

// Some seconds of an activity, which may be interrupted by a look at the watch.
struct Scene {
  struct Moment {
    const MotionStatistics150::Features& features;
    GazeDirection gaze;
    u64 time;  // in microseconds
  };
  // Calls `take` for each sample that the wake detector would receive.
  void play(const std::function<void(const Moment&)>& take) const;

  double seconds() const;  // duration
  bool has_look() const { return lowered > 0; }

  u32 activity;  // index in `kActivities`
  std::vector<soc::Wrist::Phase> phases;
  double raise = 0, look = 0, lower = 0, lowered = 0;  // when these phases of a look begin, in seconds
  soc::Quaternion tilt;  // how the watch is turned compared with the simulated wrist
  double noise;          // in g
  u32 rate;              // samples a second
  u32 seed;
};

struct Activity {
  const char* name;
  soc::Wrist::Movement posture, movement;
  double share;  // of the day; an estimate
  double min_strength, max_strength;
};
extern const std::vector<Activity> kActivities;

// Returns some scenes of each activity of a person, and more of frequent activities.
std::vector<Scene> make_day(u32 person);
