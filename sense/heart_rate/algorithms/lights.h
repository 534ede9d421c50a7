// The measurements that the heart-rate algorithms live on. Each generation's front end has its own.
#pragma once
#include "sense/heart_rate/algorithms/frames.h"

struct AlgorithmLights {
  std::span<const ChannelCodes> channels;
  u32 measurements;  // a bit for each; frames don't count while gain control settles one of them
  u64 slow, fast;    // what the arbiter is asked for, at 64 and 256 frames a second

  s8 polarity = 1;                   // of the pulse that the host is shown
  bool doubtful_is_missing = false;  // a frame with samples that can't be used
  bool tells_clipped = false;        // the host learns how many samples of each channel were clipped
  std::span<const ChannelCodes> recorded = channels;  // as the host's channel records list them

  u64 requests() const { return optical_shared_rate() == kSlowRate ? slow : fast; }
  bool settle(const AlgorithmInput& input) const { return input.context.gain_state & measurements; }
  u16 rate(const AlgorithmInput& input) const { return optical_slot_value(input, channels[0].first); }

  static constexpr u16 kSlowRate = 64, kFastRate = 256;
};
extern const AlgorithmLights kTachogramLights, kBandPassLights;

// Whether the wrist's motion, once it is smoothed, is told in whole numbers.
extern const bool kSmoothMotionIsWhole;

// Two channels of the upper measurements, then two of the lower ones; which, may depend on how the watch is worn.
const AlgorithmLights& drossel_lights();
