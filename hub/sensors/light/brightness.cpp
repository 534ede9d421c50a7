#include "hub/sensors/light/brightness.h"

#include <algorithm>
#include <cmath>

float BrightnessCurve::nits_in(float light) const {
  if (count == 0) return 0;
  if (count == 1) return nits[0];
  for (u64 i = 1; i < count; ++i) {
    if (lux[i] < light) continue;
    const float width = lux[i] - lux[i - 1];
    return width == 0 ? 0 : nits[i - 1] + (light - lux[i - 1]) * (nits[i] - nits[i - 1]) / width;
  }
  return nits[count - 1];
}

float brightness_level(float nits) {
  constexpr float kDarkest = 2, kBrightest = 1000;
  return std::log(std::clamp(nits, kDarkest, kBrightest) / kBrightest) / std::log(kBrightest / kDarkest) + 1;
}

bool is_visible_change(float from, float to) {
  constexpr float kUp = 0.05f, kDown = 0.1f;
  return to - from > kUp || from - to > kDown || (from != to && (to == 0 || to == 1));
}
