#include "display/ambient_light/crosstalk.h"

#include "display/brightness/log.h"

float CrosstalkModel::estimate_crosstalk(std::span<const u32> sums, float brightness) const {
  constexpr float kWhite = 4095;
  float sum = 0, before = 0;
  for (u32 i = 0; i < count; ++i) {
    const float up_to_here = static_cast<float>(sums[i]);
    if (before > up_to_here) {
      zlk_log(kLogErrors, "yCurrentRegion negative!, window %d!!\n", i);
      return 0;
    }
    sum += (up_to_here - before) * weights[i];
    before = up_to_here;
  }
  return sum / kWhite * brightness;
}
