// Finds the beats of the heart in light that is measured eight times a second: a filter that looks like the pulse answers
// most strongly where one is, and crosses zero behind it.
#pragma once
#include <array>

#include "common/types.h"

class DrosselBeats {
 public:
  static constexpr u32 kTables = 5, kKept = 45;
  static constexpr u32 kRate = 16;  // samples a second, of which half are interpolated

  bool add(float light);                         // whether there was a beat
  void use_table(u32 table) { table_ = table; }  // from slow pulses to quick ones
  u32 table() const { return table_; }

  // The newest come first; 0: there were no more.
  const std::array<float, kKept>& intervals() const { return intervals_; }  // samples
  const std::array<float, kKept>& peaks() const { return peaks_; }

 private:
  static constexpr u32 kTaps = 18;

  float filter(float sample);
  bool step(float sample);

  u32 table_ = 1;
  bool has_baseline_ = false;
  float baseline_ = 0, last_light_ = 0;
  float samples_[2] = {}, filtered_[2] = {};  // the last ones
  std::array<float, kTaps> pulse_{};          // the newest comes last
  float last_output_ = 0, peak_ = 0;
  float since_beat_ = 0;  // samples
  std::array<float, kKept> intervals_{}, peaks_{};
};
