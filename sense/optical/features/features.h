// Follows the photodiodes of whichever algorithm measures the pulse, and reports what they see of it: report 0x47 for each,
// every few seconds. Which photodiodes belong to an algorithm is its profile.
#pragma once
#include <array>
#include <span>

#include "sense/optical/frame.h"

struct FeatureProfile {
  u16 begins, ends;         // FrameStatus
  std::array<u8, 8> codes;  // of samples; kNoFeature: fewer are followed
};
constexpr u8 kNoFeature = 0xFF;
extern const FeatureProfile kFeatureProfiles[4];  // each generation's

void quolla_profile_select(u32 profile);  // 1 to 4; whatever else begins anew with the one before

struct FeatureInput {
  u64 time;
  std::span<const OpticalSample> samples;
  std::span<const u16> codes;
  const FrameContext& context;
  s32 temperature;  // in 1/128 degree; 0: unknown
};
void optical_features_step(const FeatureInput& input);

extern u8 optical_features_begin_anew;  // the host's wish, until it is granted
