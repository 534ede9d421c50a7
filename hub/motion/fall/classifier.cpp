/*
 * Finds the histogram bin of each feature's value, reads the likelihood ratio of that bin, and
 * multiplies the prior by all six ratios.
 */
#include "hub/motion/fall/classifier.h"

#include <span>

namespace {
struct Feature {
  std::span<const float> ratios;
  float start, step;  // start of the first bin and width of each bin of the histogram
  float value;

  float likelihood_ratio() const {
    return ratios[histogram_bin(value, start, step, static_cast<u32>(ratios.size()))];
  }
};
}  // namespace

float fall_likelihood(FallKind kind, float prior, const FallImpactRecord& impact,
                      const FallFeatureWeights* exponents) {
  const FallLikelihoodRatios& ratios = kFallLikelihoodRatios;
  // The order must match FallFeatureWeights, whose exponents are applied by index.
  const Feature features[] = {
      {ratios.peak, 0.5f, 1, impact.fast[0].peak()}, {ratios.peak, 0.5f, 1, impact.fast[1].peak()},
      {ratios.peak, 0.5f, 1, impact.fast[2].peak()}, {ratios.peak_jerk, 2250, 500, impact.peakJerk},
      {ratios.stop[kind], -19.5f, 1, impact.stop},   {ratios.unrest, 75, 50, impact.unrest}};
  float likelihood = prior;
  // An exponent below 1 weakens a feature and one above 1 strengthens it: a ratio of 4 counts as 2
  // with 0.5, and as 16 with 2.
  for (u32 i = 0; i < std::size(features); ++i)
    likelihood *= exponents ? std::pow(features[i].likelihood_ratio(), (*exponents)[i])
                            : features[i].likelihood_ratio();
  return likelihood;
}
