#include "sense/optical/features/features.h"

constinit const FeatureProfile kFeatureProfiles[] = {
    {kFrameStartsVandrelMode, kFrameEndsVandrelMode, {20, 21, 22, 23, 36, 37, 38, 39}},
    {kFrameStartsHeartRateMode, kFrameEndsHeartRateMode, {4, 5, 9, 10, 14, 15, 19, 16}},
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {9, 10, 16, 19, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
    {kFrameStartsHeartRateMode,
     kFrameEndsHeartRateMode,
     {9, 10, 16, 19, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode, kUnusedFeatureCode}},
};
