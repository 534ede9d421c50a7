// How bright a display should be in some light, and how that feels.
#pragma once
#include <array>

#include "common/types.h"

// Nits by lux, in straight lines.
struct BrightnessCurve {
  std::array<float, 6> lux{}, nits{};
  u64 count = 0;  // of points; at most 6

  float nits_in(float light) const;
};
constexpr BrightnessCurve kUsualCurve{{0, 30, 530, 4290, 20000}, {2, 16.5f, 85, 500, 500}, 5};

// From 0 at 2 nits to 1 at 1000, in steps that feel alike.
float brightness_level(float nits);
