#include "sense/optical/features/features.h"

// The samples from which each profile computes its features. Some measurements depend on how the watch is worn.
constinit const FeatureProfile kFeatureProfiles[] = {
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {4, 5, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {8, 11, 12, 15, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {8, 26, 31, 33, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {8, 26, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
};
