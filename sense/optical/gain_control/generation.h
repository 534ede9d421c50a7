// Properties of a generation's measurements and algorithms for gain control.
#pragma once
#include <limits>
#include <span>

#include "sense/optical/gain_control/model.h"
#include "sense/optical/gain_control/settings.h"

struct AgcMeasurementInfo {
  static constexpr u8 kNoLedPosition = 255;
  u8 light = kUnclassifiedLight;  // a LightClass; unknown values have the effect of `kUnclassifiedLight`
  u8 first_current = 14;
  u8 position = kNoLedPosition;  // position of its LED around the glass
  // Measured only a few times per second, so it is averaged for longer and not adjusted repeatedly.
  bool is_slow = false;
};

struct AgcClientInfo {
  u8 client, priority;
  std::span<const u8> sample_codes;
  const AgcSettings& settings;
};

struct AgcHardwareTraits {
  std::span<const AgcMeasurementInfo> measurements;
  std::span<const AgcClientInfo> clients;
  float (*brightness)(u32 current, u32 measurement);  // returns the brightness of an LED
  // When a client in `followed` is enabled while `follower` is active, gain control adjusts the measurements of
  // `follower` again, since `follower` keeps the gains up to date for the clients in `followed`.
  u32 follower = kAgcClientCount;
  u32 followed = 0;  // a bit for each client
};
extern const AgcHardwareTraits kAgcHardwareTraits;

const AgcMeasurementInfo& agc_measurement_info(u32 number);

// Default settings for measurements that gain control adjusts (kAgcTuned). The limits for daylight (`dark_limit`) and
// for the LED's light (`light_limit`) are percentages of the photodiodes' nominal range. Photodiodes receive both
// kinds of light at once and saturate at 127 % of this range, so the sum of both limits and their margins must be below
// 127 %. Otherwise, a saturated photodiode would be accepted.
//
// `min_quality` is the ratio of the LED's light to the noise of a sample. Gain control selects the dimmest LED that
// reaches it, because the LEDs need most of the front end's energy. If it is infinite, gain control selects the
// brightest LED that the photodiodes can measure.
constexpr AgcSettings agc_tuned_settings(u8 rate_class, u8 second_rate_class, float min_quality) {
  constexpr float kNever = std::numeric_limits<float>::infinity();
  return {.state = kAgcTuned,
          .current = 43,
          .min_gain = 7,
          .max_gain = 3,
          .dark_limit = 70,
          .light_limit = 45,
          .rate_classes = static_cast<u8>(1 << rate_class | 1 << second_rate_class),
          .photodiode_limit = 0,
          .noise_limits = {min_quality, min_quality, min_quality, min_quality},
          .daylight_limits = {kNever, kNever, kNever, kNever}};
}
// For the pulse. In cold or dark skin, it changes the light by only 0.2 %, which is then 40 times the noise.
constexpr float kMinPulseQuality = 20'000;
constexpr AgcSettings agc_heart_rate_settings(u8 rate_class, u8 second_rate_class) {
  return agc_tuned_settings(rate_class, second_rate_class, kMinPulseQuality);
}
constexpr AgcSettings agc_heart_rate_settings(u8 rate_class) {
  return agc_heart_rate_settings(rate_class, rate_class);
}
// For measurements that depend on the amount of light.
constexpr AgcSettings agc_max_light_settings(u8 rate_class) {
  return agc_tuned_settings(rate_class, rate_class, std::numeric_limits<float>::infinity());
}
