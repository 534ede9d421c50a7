// Counts missing samples, and invalid samples of each channel, during the latest eight seconds.
#pragma once
#include <array>
#include <numeric>

#include "common/types.h"

// Set when there were too many missing or invalid samples for a valid result.
enum SampleBinFlags : u32 { kTooManyMissingSamples = 0x80000, kTooManyInvalidSamples = 0x400000 };

template <u32 kChannelCount>
class SampleBins {
 public:
  void add_missing_sample() { ++missing_[bin_]; }
  void add_invalid_samples(u32 channel, u32 count) {
    invalid_[channel][bin_] = static_cast<u16>(invalid_[channel][bin_] + count);
  }

  // Call for each frame. Returns true once per second at the given rate, after it has updated the flags.
  bool count_frame(u32 rate) {
    if (++frames_ < rate) return false;
    frames_ = 0;
    const u32 most = (rate * 80 + 512) / 1024;
    missing_total_ = sum(missing_);
    flags_ = missing_total_ > most ? u32{kTooManyMissingSamples} : 0;
    for (u32 channel = 0; channel < kChannelCount; ++channel) {
      invalid_totals_[channel] = static_cast<u16>(sum(invalid_[channel]));
      if (invalid_totals_[channel] > most) flags_ |= kTooManyInvalidSamples;
    }
    bin_ = (bin_ + 1) % kBinCount;
    missing_[bin_] = 0;
    for (Bins& bins : invalid_) bins[bin_] = 0;
    return true;
  }
  u32 flags() const { return flags_; }  // SampleBinFlags
  u32 missing_sample_count() const { return missing_total_; }
  u16 invalid_sample_count(u32 channel) const { return invalid_totals_[channel]; }

 private:
  static constexpr u32 kBinCount = 8;
  using Bins = std::array<u16, kBinCount>;
  static u32 sum(const Bins& bins) { return std::accumulate(bins.begin(), bins.end(), 0u); }

  Bins missing_{};
  std::array<Bins, kChannelCount> invalid_{};
  std::array<u16, kChannelCount> invalid_totals_{};
  u32 bin_ = 0, frames_ = 0, missing_total_ = 0, flags_ = 0;
};
