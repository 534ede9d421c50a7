// How much likelier a fall is than another impact, by how strong it was. tools/make_fall_ratios writes it down.
#pragma once
#include <array>

#include "common/types.h"

enum FallKind : u8 { kTurnsBack, kTurnsOver, kStays, kFallKinds };  // how the arm turned

struct FallRatios {
  std::array<float, 17> peak;  // of each axis
  std::array<float, 67> peak_jerk;
  std::array<float, 21> stop[kFallKinds];
  std::array<float, 10> unrest;
};
extern const FallRatios kFallRatios;
