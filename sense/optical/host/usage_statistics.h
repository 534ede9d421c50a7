// Statistics for the host: how often the algorithms were used at each rate, and with how much light.
#pragma once
#include <span>

#include "sense/optical/frame.h"

constexpr u32 kOpticalUsageEntryCount = 28;
struct [[gnu::packed]] OpticalUsage {
  u8 number;
  u32 entries, frames;
};
extern OpticalUsage optical_usage[kOpticalUsageEntryCount];
void optical_usage_clear();

// Number of samples, indexed by OpticalSample::mark, gain code and range of the LED's current.
extern u32 optical_light_usage[8][8][5];
void optical_stats_reset();

struct OpticalSampleRates {
  u32 heart_rate, skin;  // in samples per second
};
void optical_record_usage(u32 running, u32 enabled, const OpticalSampleRates& rates,
                          std::span<const OpticalSample> samples);

struct [[gnu::packed]] LatestOpticalFrameState {  // status of the latest frame
  enum State : u8 { kNone = 0, kMeasuring = 1, kIdle = 6 };
  u64 time, requests;
  State state;
};
static_assert(sizeof(LatestOpticalFrameState) == 17);
extern LatestOpticalFrameState latest_optical_frame_state;
