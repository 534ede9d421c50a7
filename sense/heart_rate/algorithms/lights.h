// The optical measurements that the heart-rate algorithms use. They depend on the generation's front end.
#pragma once
#include "sense/heart_rate/algorithms/frames.h"

struct AlgorithmLights {
  std::span<const ChannelSampleCodes> channels;
  u32 measurements;  // a bit for each measurement; while gain control adjusts any of these, frames are ignored
  // The requests to the optical arbiter for these measurements, at 64 and at 256 frames per second.
  u64 slow, fast;

  bool doubtful_is_missing = false;  // frames with unusable samples count as missing
  bool reports_clipped = false;      // the host receives the number of clipped samples of each channel
  std::span<const ChannelSampleCodes> recorded = channels;  // channels in the host's channel records

  u64 measurement_requests() const { return optical_shared_sample_rate() == kLowFrameRate ? slow : fast; }
  bool are_settling(const AlgorithmInput& input) const { return input.context.gain_flags & measurements; }
  u16 rate(const AlgorithmInput& input) const { return optical_slot_value(input, channels[0].first); }

  static constexpr u16 kLowFrameRate = 64, kHighFrameRate = 256;
};
extern const AlgorithmLights kTachogramLights, kBandPassLights;

// Whether the smoothed movement is reported in whole numbers.
extern const bool kMustRoundFilteredMotion;

// Returns the lights for Drossel, which may depend on how the watch is worn. Of the four AlgorithmLights::channels,
// Drossel's reports call the first two "upper" and the last two "lower".
const AlgorithmLights& drossel_lights();
