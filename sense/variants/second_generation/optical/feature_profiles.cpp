#include "sense/optical/features/features.h"

// The codes of the samples from which each profile computes its features. The third profile lists the samples for
// both sides of the wrist; a frame only has the samples for the side on which the watch is worn.
constinit const FeatureProfile kFeatureProfiles[] = {
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {4, 5, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode,
      kUnusedFeatureCode, kUnusedFeatureCode}},
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {8, 11, 12, 15, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {8, 26, 31, 33, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {8, 26, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode,
      kUnusedFeatureCode, kUnusedFeatureCode}},
};
