// Has the front end measure the lights that are compared, and tells the host about them.
#pragma once
#include "sense/optical/algorithm.h"
#include "sense/variants/first_generation/skin_contact/light_comparison.h"

extern LightLimits light_limits;

void fr_druv_light_agc(u32 on);  // gain control may look for their gains

class LightCheck {
 public:
  void ferrane_agc_reset();  // gain control looks for their gains, for five seconds
  // The result is a LightComparison::Code. `is_rest`: the frame only has lights that the last one had no room for, and
  // is not counted as time.
  u8 step(const AlgorithmInput& input, bool is_rest = false);

  bool is_wanted = false;  // the host's: look for the gains with the next frame
  bool holds = false;      // and only then

  const LightComparison& lights() const { return lights_; }
  void fr_druv_light_minmax_reset() { lights_.fr_druv_light_minmax_reset(); }

 private:
  static constexpr u32 kSets = LightComparison::kSets, kLights = LightComparison::kLights;
  bool collect(const AlgorithmInput& input);  // true: all are there
  bool must_wait(float seconds);              // they are clipped
  u8 judge(const AlgorithmInput& input, float seconds);
  void fr_druv_light_report(u64 time, u8 code) const;

  u8 has_collected_ = 0;  // lights: a bit for each
  LightComparison lights_;
  float tuning_seconds_ = 0, clipped_seconds_ = 0;
  u16 rate_ = 0;
  u8 flags_ = 0;
  bool is_busy_ = false;      // gain control changes them
  bool begins_anew_ = false;  // once the host knows what has been found
};
extern LightCheck light_check;
