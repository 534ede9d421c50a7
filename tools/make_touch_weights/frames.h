// Simulated touch frames, each with and without noise.
#pragma once
#include <random>
#include <vector>

#include "sense/touch/clean/glass.h"
#include "soc/sense/touch_glass.h"

// The peak above which the firmware finds a contact inside the glass, and the one for a lone contact at the upper or
// lower edge
constexpr s16 kMinPeak = 84, kMinEdgePeak = 60;

struct FramePair {
  s16 noisy[kCleanGlassNodeCount], clean[kCleanGlassNodeCount];
  bool is_touched;
};

class FrameSource {
 public:
  FrameSource(double pitch, u32 seed) : pitch_(pitch), random_(seed) {}
  FramePair next();

 private:
  std::vector<soc::Finger> touches();
  soc::Finger touch(double min_force, double max_force);
  double magnitude(double least, double most);
  double random_between(double least, double most) {
    return std::uniform_real_distribution<double>(least, most)(random_);
  }

  const double pitch_;  // distance of the nodes, in millimetres
  std::mt19937 random_;
};
