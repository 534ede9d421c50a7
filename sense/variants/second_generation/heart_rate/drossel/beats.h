// Detects heartbeats in light that is measured eight times a second. A filter shaped like the pulse has its largest
// output at a beat; the zero crossing that follows marks the beat.
#pragma once
#include <array>

#include "common/types.h"

class DrosselBeats {
 public:
  static constexpr u32 kFilterTableCount = 5, kMaxBeats = 45;
  static constexpr u32 kSamplesPerSecond = 16;  // samples per second, of which half are interpolated
  static constexpr float kWindowSamples =
      15 * kSamplesPerSecond;  // only beats within this time determine the heart rate

  bool add(float light);                                   // returns whether there was a beat
  void select_filter_table(u32 table) { table_ = table; }  // from 0, for slow pulses, to 4, for quick ones
  u32 table() const { return table_; }
  bool has_recent_beat() const { return since_beat_ <= kWindowSamples; }

  // The newest entry comes first; a zero ends the list.
  const std::array<float, kMaxBeats>& intervals() const { return intervals_; }  // in samples
  const std::array<float, kMaxBeats>& peaks() const { return peaks_; }

 private:
  static constexpr u32 kFilterLength = 18;

  float filter(float sample);
  bool step(float sample);

  u32 table_ = 1;
  bool has_baseline_ = false;
  float baseline_ = 0, last_light_ = 0;
  float samples_[2] = {}, filtered_[2] = {};  // the latest two inputs and outputs of the band-pass filter
  std::array<float, kFilterLength>
      pulse_{};  // the latest outputs of the band-pass filter; the newest comes last
  float last_output_ = 0, peak_ = 0;
  float since_beat_ = 0;  // time since the latest beat, in samples
  std::array<float, kMaxBeats> intervals_{}, peaks_{};
};
