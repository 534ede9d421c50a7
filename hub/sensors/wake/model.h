// Estimates whether the wearer will look at the watch after a movement.
#pragma once
#include "hub/sensors/wake/statistics.h"

// Returns the probability, from 0 to 1.
float wake_probability(const MotionStatistics150::Features& features);

// Decides when to wake the host: the probability has to stay high for a while.
struct WakePolicy {
  enum State : u32 { kIdle, kActive };

  bool decide(float probability, u64 now);  // returns whether to wake the host now
  void reset() {
    became_active = became_idle = 0;
    state = kIdle;
  }

  float upper = 0.85f, lower = 0.75f;
  float delay = 2'000'000;  // in microseconds
  u64 became_active = 0, became_idle = 0;
  State state = kIdle;
};
