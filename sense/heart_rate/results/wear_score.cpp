#include "sense/heart_rate/results/wear_score.h"

#include <cmath>

u8 WatchWornScore::value() const {
  constexpr float kBias = 3.13881f;
  // Weights for the sums of five windows each, starting with the oldest.
  constexpr float kWeights[] = {-0.784972f, -0.581335f, -0.5091f,  -0.536674f, -1.179737f,
                                -1.930301f, -2.983673f, -4.20113f, -9.134111f, -15.876069f};
  if (!variances_.is_full()) return 0;
  float score = kBias;
  for (u32 i = 0; i < variances_.count(); i += 5) {
    float sum = 0;
    for (u32 k = i; k < i + 5; ++k) sum += variances_[k];
    score += kWeights[i / 5] * sum;
  }
  return static_cast<u8>(255 / (1 + std::exp(-score)));
}
