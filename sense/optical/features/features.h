// Monitors the photodiodes of the algorithm that measures the pulse, and sends report 0x47 for each of them every few
// seconds. The profile of an algorithm lists its photodiodes.
#pragma once
#include <array>
#include <span>

#include "sense/optical/frame.h"

struct FeatureProfile {
  u16 begins, ends;         // FrameStatus bits that mark the begin and end of the profile's mode
  std::array<u8, 8> codes;  // codes of the samples; kUnusedFeatureCode: unused
};
constexpr u8 kUnusedFeatureCode = 0xFF;
extern const FeatureProfile kFeatureProfiles[4];  // defined by each generation

void quolla_profile_select(u32 profile);  // 1 to 4; other values restart the current profile

struct FeatureInput {
  u64 time;
  std::span<const OpticalSample> samples;
  std::span<const u16> codes;
  const FrameContext& context;
  const MotionSample& motion;  // the wrist's acceleration at this time
  s32 temperature;             // in 1/128 degree; 0: unknown
};
void optical_features_step(const FeatureInput& input);

extern u8 optical_features_must_restart;  // set by the host, cleared when the restart is done
