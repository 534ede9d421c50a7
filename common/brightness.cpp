#include "common/brightness.h"

#include <algorithm>
#include <cmath>

float BrightnessCurve::nits_at(float light) const {
  if (count == 0) return 0;
  u64 next = 1;
  while (next < count && lux[next] < light) ++next;
  if (next >= count) return std::max(nits[count - 1], 0.0f);
  const float width = lux[next] - lux[next - 1];
  if (width == 0) return 0;
  return std::max(nits[next - 1] + (light - lux[next - 1]) * (nits[next] - nits[next - 1]) / width, 0.0f);
}

float brightness_level(float nits) {
  constexpr float kDarkest = 2, kBrightest = 1000;
  return std::log(std::clamp(nits, kDarkest, kBrightest) / kBrightest) / std::log(kBrightest / kDarkest) + 1;
}
