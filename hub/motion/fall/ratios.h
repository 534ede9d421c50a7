// Likelihood ratios of falls and other impacts, by the strength of the impact. tools/make_fall_ratios generates them.
#pragma once
#include <array>

#include "common/types.h"

enum FallKind : u8 {
  kArmReturnsToFirstDirection,
  kArmReversesDirection,
  kArmKeepsDirection,
  kFallKindCount
};  // how the arm turned during the fall

struct FallLikelihoodRatios {
  std::array<float, 17> peak;  // by the peak acceleration on one axis; all axes use the same ratios
  std::array<float, 67> peak_jerk;
  std::array<float, 21> stop[kFallKindCount];
  std::array<float, 10> unrest;
};
extern const FallLikelihoodRatios kFallLikelihoodRatios;
