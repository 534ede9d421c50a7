// Computes the probability that the wearer was on stairs, from five seconds of vertical movement.
#pragma once
#include "common/types.h"

struct ClimbFeatures {
  u32 steps;
  float rise;          // in metres; must not be 0
  float acceleration;  // standard deviation in m/s2
  float speed;         // standard deviation of the vertical speed in m/s
};
float stair_probability(const ClimbFeatures& climb);
