// Changes brightness values gradually. A single timer steps all ramps; the code that runs this timer passes the current
// time. A ramp is identified by its `owner`, so each `owner` can have only one ramp.
#pragma once
#include <functional>
#include <vector>

#include "common/types.h"

struct LTQRamp {
  float start, end;
  u64 duration;     // in microseconds
  float frequency;  // number of steps per second
  const void* owner;
  const char* name;
  // Applies the value; `remaining` is the remaining time in microseconds.
  std::function<void(float value, u64 remaining)> step;

  float at(u64 elapsed) const;
};

class ActiveRamps {
 public:
  void add(LTQRamp ramp, u64 now);  // replaces the previous ramp of the same `owner`
  void step(u64 now);               // applies the next value of each ramp, and removes completed ramps
  void clear() { ramps_.clear(); }
  bool is_empty() const { return ramps_.empty(); }

 private:
  struct Running {
    LTQRamp ramp;
    u64 start_time;
  };
  std::vector<Running> ramps_;
};
