// The signal of one photodiode for skin detection: the level of the reflected light, and its variation by the pulse.
// The same is calculated for a flicker measurement, in which the watch's LED remains off, so that flickering light in
// the room is not mistaken for a pulse.
#pragma once
#include <array>

#include "common/writer.h"

// A measurement consists of a sample with the LED on (`lit`) and one with the LED off (`dark`). The flicker measurement
// also consists of two samples, but the LED is off for both.
struct ContactLightLevels {
  s32 lit = 0, dark = 0;
  s32 flicker_lit = 0, flicker_dark = 0;

  u32 signal() const { return lit > dark ? static_cast<u32>(lit - dark) : 0; }
  u32 flicker_signal() const {
    return flicker_lit > flicker_dark ? static_cast<u32>(flicker_lit - flicker_dark) : 0;
  }
};

class ContactFilter {
 public:
  static constexpr u32 kWindowSize = 32, kShortWindowSize = 28;

  // `follows_at_once`: whether the level follows each new value immediately. Otherwise, it follows the oldest value in
  // the band-pass filter, and is thus a few frames late.
  explicit ContactFilter(bool follows_at_once) : follows_at_once_(follows_at_once) {}

  void clear();
  void restart(const ContactLightLevels& light);
  void update_level(const ContactLightLevels& light);  // updates only the level
  // Returns true if the variances are valid.
  bool add(const ContactLightLevels& light, bool takes_short_window);

  u32 level() const { return level_; }
  s64 variance() const { return signal_.variance; }  // variance of the difference between `lit` and `dark`
  s64 flicker_variance() const { return flicker_.variance; }
  s64 lit_sample_variance() const { return lit_.variance; }
  s64 dark_sample_variance() const { return dark_.variance; }

  // Writes the complete state for debugging, the oldest values first. Levels are optional.
  void write_signal(Writer& to, bool with_levels) const;
  void write_flicker_signal(Writer& to, bool with_levels) const;

 private:
  static constexpr u32 kFilterTapCount = 8;
  struct SampleSeries {
    std::array<s16, kWindowSize> values{};
    s64 sum = 0, squares = 0, variance = 0;
    void set(u32 at, s32 value);
    void update_variance(u32 count);
  };
  void filter();
  void write(Writer& to, s32 ContactLightLevels::*lit, s32 ContactLightLevels::*dark,
             std::initializer_list<const SampleSeries*> series) const;
  void write_levels(Writer& to, const std::array<u32, kFilterTapCount>& levels) const;

  const bool follows_at_once_;
  u32 level_ = 0, flicker_level_ = 0;
  std::array<ContactLightLevels, kFilterTapCount> recent_{};
  u32 next_ = 0, filled_ = 0;        // position and number of values in `recent_`
  u32 window_next_ = 0, count_ = 0;  // next position and number of values in each Series
  SampleSeries signal_, lit_, dark_, flicker_, flicker_lit_, flicker_dark_;
  std::array<u32, kFilterTapCount> levels_{}, flicker_levels_{};
};
