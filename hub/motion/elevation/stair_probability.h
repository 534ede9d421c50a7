// How likely it is that somebody climbed stairs, by how he moved up or down within five seconds.
#pragma once
#include "common/types.h"

struct ClimbFeatures {
  u32 steps;
  float rise;          // metres, not 0
  float acceleration;  // its standard deviation, m/s2
  float speed;         // and that of the vertical speed, m/s
};
float stair_probability(const ClimbFeatures& climb);
