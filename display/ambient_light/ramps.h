// Brightness on its way from one value to another. All ramps are stepped together, by one timer whose owner says what
// time it is; each user has one at most.
#pragma once
#include <functional>
#include <vector>

#include "common/types.h"

struct LTQRamp {
  float start, end;
  u64 duration;     // microseconds
  float frequency;  // Hz, of its steps
  const void* owner;
  const char* name;
  std::function<void(float value, u64 left)> step;  // applies the value; microseconds left

  float at(u64 elapsed) const;
};

class Ramps {
 public:
  void add(LTQRamp ramp, u64 now);  // instead of its owner's, which takes no further step
  void step(u64 now);               // those that are over are gone then
  void clear() { ramps_.clear(); }
  bool is_empty() const { return ramps_.empty(); }

 private:
  struct Running {
    LTQRamp ramp;
    u64 start_time;
  };
  std::vector<Running> ramps_;
};
