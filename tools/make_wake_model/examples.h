// Simulated people who sometimes look at their watches, and watches that nobody wears.
#pragma once
#include <functional>
#include <vector>

#include "hub/sensors/wake/statistics.h"
#include "soc/hub/wrist.h"

enum class GazeDirection {
  away,
  moving,    // the arm begins to rise, or has just been lowered: the host may be woken or not
  on_watch,  // or about to be: includes the second half of the movement that raises the arm
};

// The range that should contain the model's probability.
struct ProbabilityRange {
  float min = 0, max = 1;
};

// Some seconds of an activity, which may be interrupted by a look at the watch.
struct Scene {
  struct MovementPhase {
    soc::Wrist::MovementPhase movement;
    soc::Quaternion turn;  // rotates from the wrist's frame to that of the watch, at the end of this phase
  };
  struct Period {
    double end;  // in seconds
    GazeDirection gaze;
    ProbabilityRange wanted;
  };
  struct Moment {
    const AccelerationStatistics::Features& features;
    const Period& period;
    u64 time;  // in microseconds
  };
  // Calls `take` for each sample that the wake detector would receive.
  void play(const std::function<void(const Moment&)>& take) const;

  u32 activity;  // index in `kActivities`
  double noise;  // in g
  u32 rate;      // samples a second
  u32 seed;
  bool has_look = false;
  std::vector<MovementPhase> phases{};
  std::vector<Period> periods{};
};

struct Activity {
  enum WatchPlace { on_wrist, flat, tilted, on_charger, in_bag };

  const char* name;
  double share;  // of the day; an estimate
  u32 scenes;    // for each person
  float weight;  // how much the training counts looks during this activity, or an unworn watch
  WatchPlace place;
  soc::Wrist::Movement posture, movement;
  double min_strength, max_strength;
};
extern const std::vector<Activity> kActivities;

// Returns some scenes of each activity of a person, and more of frequent activities.
std::vector<Scene> make_scenes_of_day(u32 person);
