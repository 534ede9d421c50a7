// How likely an impact was a fall, from how strong it was: the likelihood ratios of six features, multiplied.
#pragma once
#include "hub/motion/fall/impact_record.h"
#include "hub/motion/fall/ratios.h"

using FallExponents = std::array<float, 6>;  // some features may count more than others
float fall_likelihood(FallKind kind, float prior, const FallImpactRecord& impact,
                      const FallExponents* exponents = nullptr);
