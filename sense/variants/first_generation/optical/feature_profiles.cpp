#include "sense/optical/features/features.h"

constinit const FeatureProfile kFeatureProfiles[] = {
    {kFrameBeginsVandrel, kFrameEndsVandrel, {20, 21, 22, 23, 36, 37, 38, 39}},
    {kFrameBeginsHeartRate, kFrameEndsHeartRate, {4, 5, 9, 10, 14, 15, 19, 16}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {9, 10, 16, 19, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
    {kFrameBeginsHeartRate,
     kFrameEndsHeartRate,
     {9, 10, 16, 19, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
};
