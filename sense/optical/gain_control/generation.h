// What gain control has to know of a generation's measurements, and of the algorithms that use them.
#pragma once
#include <limits>
#include <span>

#include "sense/optical/gain_control/model.h"
#include "sense/optical/gain_control/settings.h"

struct AgcMeasurement {
  static constexpr u8 kNowhere = 255;
  u8 light = kOtherLight;  // LightClass, and others that nothing depends on
  u8 first_current = 14;
  u8 position = kNowhere;  // of its lamp around the glass
  bool is_slow = false;    // some frames a second, so that it is averaged for longer and not tried again
};

struct AgcClient {
  u8 client, priority;
  std::span<const u8> keys;
  const AgcSettings& settings;
};

struct AgcGeneration {
  std::span<const AgcMeasurement> measurements;
  std::span<const AgcClient> clients;
  float (*brightness)(u32 current, u32 measurement);  // of a lamp
  // A client that looks after the measurements of others, and joins again behind each of these.
  u32 follower = kAgcClients;
  u32 followed = 0;  // a bit each
};
extern const AgcGeneration kAgcGeneration;

const AgcMeasurement& agc_measurement(u32 number);

// Neutral settings: as much light as the photodiodes bear, at the algorithm's own rate. They see our light on top of the
// daylight, and clip at 127 percent of the range. Both limits with their margins stay below that, or a blinded photodiode
// would pass for a settled one.
constexpr AgcSettings agc_tuned(u8 rate_class, u8 other_class) {
  constexpr float kNever = std::numeric_limits<float>::infinity();
  return {.state = kAgcTuned,
          .current = 43,
          .least_gain = 7,
          .highest_gain = 3,
          .dark_limit = 70,
          .light_limit = 45,
          .rate_classes = static_cast<u8>(1 << rate_class | 1 << other_class),
          .photodiode_limit = 0,
          .noise_limits = {kNever, kNever, kNever, kNever},
          .second_noise_limits = {kNever, kNever, kNever, kNever}};
}
constexpr AgcSettings agc_tuned(u8 rate_class) { return agc_tuned(rate_class, rate_class); }
