// The wearer's activity, as one bit of a word.
#pragma once
#include "common/types.h"

enum ActivityCode : u32 {
  kResting = 1,  // still for a longer time
  kStill = 2,
  kMoving = 4,          // an unrecognised movement
  kWalking = 0x10,      // this activity is reported for up to a minute after the wearer has stopped
  kWorkoutWalk = 0x20,  // a walk that is fast and long enough for the rule of `SetWorkoutWalkRule`
  kRunning = 0x40,
  kCycling = 0x80,
  kRidingInVehicle = 0x1000,  // reported until the wearer is still, walks, runs, cycles or exercises
  kLightMovement = 0x100000,
  kExercise = 0x200000,

  kNotMoving = 0x303,  // mask of all codes without movement
};

// The host's numbers of workouts, as in ActivitySession::activity. There are many others.
enum Workout : u8 { kNoWorkout = 0, kCyclingWorkout = 4 };

// Returns whether floors and falls are detected as in a normal walk during this workout.
constexpr bool is_walking_workout(u8 workout) { return workout == 15 || workout == 17 || workout == 24; }
