// Evaluates the wrist's movement and position over 160 samples.
#pragma once
#include "sense/optical/frame.h"

struct WristMotionLimits {  // set by the host; compared with the largest variance of the three axes
  float still = 0.001f, moving = 0.05f;
};

class WristMotion {
 public:
  bool vandrel_motion_stats(const MotionSample& sample,
                            const WristMotionLimits& limits);  // returns true if there is a new result
  void vandrel_motion_stats_clear() { *this = {}; }

  // Results of the latest evaluation.
  enum Movement : u8 { kStill, kUnclear, kMoving };
  Movement movement() const { return movement_; }
  bool is_horizontal() const { return is_horizontal_; }
  float motion() const { return motion_; }
  float mean(u32 axis) const { return means_[axis]; }

 private:
  u32 count_ = 0;
  float sums_[3] = {}, squares_[3] = {}, means_[3] = {};
  float motion_ = 0;
  Movement movement_ = kUnclear;
  bool is_horizontal_ = false;
};
