#include "sense/skin_contact/vandrel/wrist_motion.h"

#include <algorithm>
#include <cmath>

bool WristMotion::vandrel_motion_stats(const MotionSample& sample, const WristMotionLimits& limits) {
  constexpr u32 kWindow = 160;
  constexpr float kUnit = 1.f / 65536, kMaxTilt = 0.707f;
  const s32 axes[] = {sample.x, sample.y, sample.z};
  for (u32 i = 0; i < 3; ++i) {
    const float value = static_cast<float>(axes[i]) * kUnit;
    sums_[i] += value;
    squares_[i] += value * value;
  }
  if (++count_ < kWindow) return false;

  motion_ = 0;
  for (u32 i = 0; i < 3; ++i) {
    means_[i] = sums_[i] / kWindow;
    motion_ = std::max(motion_, squares_[i] / kWindow - means_[i] * means_[i]);
    sums_[i] = squares_[i] = 0;
  }
  count_ = 0;
  movement_ = kUnclear;
  if (motion_ >= limits.moving) movement_ = kMoving;
  if (motion_ <= limits.still) movement_ = kStill;
  is_horizontal_ = std::fabs(means_[0]) <= kMaxTilt && means_[2] <= 0;
  return true;
}
