// Compares the colours of the light that the surface under the watch reflects, and reports them to the host.
#pragma once
#include "sense/optical/algorithm.h"
#include "sense/variants/first_generation/skin_contact/light_comparison.h"

extern LightLimits light_limits;

void fr_druv_light_agc(u32 on);  // sets whether gain control may tune the gains of the compared lights

class ReflectedLightCheck {
 public:
  void ferrane_agc_reset();  // begins anew, and lets gain control tune the gains
  // Returns a ReflectedLightComparison::ResultCode. `is_remainder`: the frame only contains the lights for which the
  // last frame had no room, so no time has passed.
  u8 step(const AlgorithmInput& input, bool is_remainder = false);

  bool is_tuning_requested = false;    // set by the host: tune the gains with the next frame
  bool tunes_on_request_only = false;  // set by the host: tune the gains only on request

  const ReflectedLightComparison& comparison() const { return comparison_; }
  void fr_druv_light_minmax_reset() { comparison_.fr_druv_light_minmax_reset(); }

 private:
  static constexpr u32 kLightSetCount = ReflectedLightComparison::kLightSetCount,
                       kReflectedLightCount = ReflectedLightComparison::kReflectedLightCount;
  bool collect_light_samples(const AlgorithmInput& input);  // returns whether all lights have arrived
  // Lets gain control tune the gains for five seconds; the step begins anew after its report.
  void retune_gain();
  void discard_light_samples();                        // discards the collected lights and their comparison
  bool must_wait_for_unclipped_lights(float seconds);  // returns whether to postpone the comparison
  u8 evaluate(const AlgorithmInput& input, float seconds);
  void fr_druv_light_report(u64 time, u8 code) const;

  u8 has_collected_ = 0;  // one bit for each light
  ReflectedLightComparison comparison_;
  float tuning_seconds_ = 0, clipped_seconds_ = 0;
  u16 rate_ = 0;
  u8 flags_ = 0;
  bool is_busy_ = false;       // gain control is tuning the lights
  bool must_restart_ = false;  // the collected lights are discarded after the report
};
extern ReflectedLightCheck light_check;
