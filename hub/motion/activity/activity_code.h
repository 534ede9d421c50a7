// What the wearer does, as one bit of a word.
#pragma once
#include "common/types.h"

enum ActivityCode : u32 {
  kResting = 1,  // for longer
  kStill = 2,
  kMoving = 4,  // in no way that is known
  kWalking = 0x10,
  kPaced = 0x20,  // walks as the host has described it
  kRunning = 0x40,
  kCycling = 0x80,
  kFastTravel = 0x1000,
  kGentle = 0x100000,
  kExercise = 0x200000,

  kNotMoving = 0x303,  // all of these
};
