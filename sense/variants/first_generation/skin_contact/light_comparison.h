// Checks whether the surface under the watch reflects different colours in the same proportion as skin does. Two
// sets of four lights are checked; the surface is rejected if both differ from skin.
#pragma once
#include <array>

#include "common/types.h"

struct ReflectedLight {
  s32 lit, dark;
  u16 current;
  // `photodiodes` has a bit for each photodiode that was used; `lit` and `dark` are their sums.
  u8 photodiodes, gain;
  // From the host's calibration: the brightness of the LED, and its coefficient for the photodiode; 0: not calibrated.
  float model = 0, coefficient = 0;

  float reflected_share() const;  // the reflected share of the light; 0: the measurement cannot be right
  bool is_calibrated() const { return coefficient != 0; }
};

struct LightLimits {  // set by the host
  // Upper limits of the ratio between two lights, for lights without and with a calibration; 0: no limit.
  float ratio = 0, calibrated_ratio = 0;
  // Lowest and highest level of the lights with even indices, then of the others; if equal, any level is accepted.
  s32 levels[4] = {};
  float windows[4] = {};
};

class ReflectedLightComparison {
 public:
  static constexpr u32 kLightSetCount = 2, kReflectedLightCount = 4;
  enum ResultCode : u8 { kInvalid = 10, kLightsDiffer = 13, kNoResult = 255 };

  struct Set {
    std::array<ReflectedLight, kReflectedLightCount> lights{};
    float ratios[2] = {}, min_ratios[2] = {}, max_ratios[2] = {};
    // How long each light has been outside LightLimits::levels
    float seconds_outside[kReflectedLightCount] = {};
    u8 exceeded[2] = {};  // how often in succession the ratio has exceeded its limit
    bool flags[2] = {};
    bool is_calibrated = false;
  };

  ReflectedLightComparison() { fr_druv_light_minmax_reset(); }
  void fr_druv_light_clear();  // clears everything except the extremes
  void fr_druv_light_minmax_reset();
  // `number`: 0 to 3 for the lights of the first set, 4 to 7 for those of the second set.
  void store_reflected_light(u32 number, const ReflectedLight& light);

  // Compares the lights, and returns whether gain control should adjust them again: if `may_tune` is set and a light
  // has been out of range for ten seconds. The time without `may_tune` counts as well, but the first adjustment after
  // it can come ten seconds later than usual.
  bool compare(float seconds, const LightLimits& limits, bool may_tune);
  u8 code() const { return code_; }
  const Set& set(u32 number) const { return sets_[number]; }

 private:
  bool has_light_out_of_range(Set& set, float seconds, const LightLimits& limits);
  bool update_ratios(Set& set,
                     const LightLimits& limits);  // returns false if a light has an impossible value
  void evaluate_light_sets();

  std::array<Set, kLightSetCount> sets_;
  bool is_latched_ = false, retries_every_other_ = false;
  u8 code_ = kNoResult;
};
