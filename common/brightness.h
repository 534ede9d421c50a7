// The brightness that a display should have in a given ambient light, and how bright it appears to the eye.
#pragma once
#include <array>

#include "common/types.h"

// Display brightness in nits as a function of the ambient light in lux, interpolated linearly between points.
struct BrightnessCurve {
  std::array<float, 6> lux{}, nits{};
  u64 count = 0;  // number of points, at most 6

  float nits_at(float light) const;
};
constexpr BrightnessCurve kDefaultCurve{{0, 30, 530, 4290, 20000}, {2, 16.5f, 85, 500, 500}, 5};

// Perceived brightness: 0 at 2 nits, 1 at 1000 nits, and logarithmic in between.
float brightness_level(float nits);
