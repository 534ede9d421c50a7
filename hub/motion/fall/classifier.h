// Computes how likely an impact was a fall, as the product of the likelihood ratios of six features of its strength.
#pragma once
#include "hub/motion/fall/impact_record.h"
#include "hub/motion/fall/ratios.h"

using FallFeatureWeights = std::array<float, 6>;  // weights of the features
float fall_likelihood(FallKind kind, float prior, const FallImpactRecord& impact,
                      const FallFeatureWeights* exponents = nullptr);
