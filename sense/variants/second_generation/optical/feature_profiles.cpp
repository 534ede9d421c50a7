#include "sense/optical/features/features.h"

constinit const FeatureProfile kFeatureProfiles[] = {
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {4, 5, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
    {kFrameBeginsHeartRate, kFrameEndsHeartRate, {8, 9, 10, 11, 12, 13, 14, 15}},
    {kFrameBeginsHeartRate, kFrameEndsHeartRate, {8, 9, 26, 27, 30, 31, 32, 33}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {8, 9, 26, 27, kNoFeature, kNoFeature, kNoFeature, kNoFeature}},
};
