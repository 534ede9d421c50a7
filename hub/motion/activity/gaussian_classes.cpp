#include "hub/motion/activity/gaussian_classes.h"

GaussianClasses::Result GaussianClasses::classify(const GaussianFeatures& features, u64 now) {
  constexpr float kCertain = 0.99999988f, kDoubt = 1e-7f;
  decay_prior(now);
  last_time_ = now;
  const Probabilities found = posterior(features);
  const u32 best = static_cast<u32>(std::max_element(found.begin(), found.end()) - found.begin());
  prior_ = found;
  // Keeps a small probability for all classes: a probability of 0 could never increase again.
  if (found[best] > kCertain)
    for (float& share : prior_) share = kCertain * share + kDoubt * kUniformPrior;
  return {kActivityCodes[best], found[best]};
}

// If the last classification was more than five epochs ago, moves its probabilities towards the base rates: the longer
// the gap, the further.
void GaussianClasses::decay_prior(u64 now) {
  constexpr u64 kGap = 12'800'000;
  if (!last_time_ || now - last_time_ <= kGap) return;
  const float kept = std::exp(-static_cast<float>((now - last_time_ - kGap) / 128) * 1e-6f);
  for (float& share : prior_) share = kept * share + (1 - kept) * kUniformPrior;
}

GaussianClasses::Probabilities GaussianClasses::posterior(const GaussianFeatures& features) const {
  Probabilities likely;
  for (u32 c = 0; c < kClassCount; ++c) {
    GaussianFeatures d;
    for (u32 i = 0; i < d.size(); ++i) d[i] = (features[i] - kMeans[c][i]) * 0.25f;
    float q = 0;
    for (u32 i = 0; i < d.size(); ++i)
      for (u32 j = 0; j < d.size(); ++j)
        q += d[i] * kTrainedActivityModel.inverse_covariances[c][i][j] * d[j];
    likely[c] = std::log(prior_[c]) + std::log(kNormalisers[c]) - 8 * q;
  }
  const float most = *std::max_element(likely.begin(), likely.end());
  float sum = 0;
  for (float& share : likely) {
    share = std::exp(share - most);
    sum += share;
  }
  for (float& share : likely) share /= sum;
  return likely;
}
