// Gain and light settings for an algorithm's measurements. The host uses the same format.
#pragma once
#include <bit>

#include "common/types.h"

enum AgcSettingsKind : u8 {
  kAgcFixed = 0,
  kAgcTuned = 1,
  kAgcGainKept = 2,
  kAgcMerged = 3,
  // Like the previous three, but another client, which has a higher priority, determines the sample rate.
  kAgcTunedAtRateOfOtherClient = 4,
  kAgcGainKeptAtRateOfOtherClient = 5,
  kAgcMergedAtRateOfOtherClient = 6
};

#pragma pack(push, 1)
struct AgcSettings {
  u8 state;
  u8 current;                  // initial current of the LED
  u8 min_gain, max_gain;       // codes of the gains
  u8 dark_limit, light_limit;  // for daylight and the LED's light, in % of the range
  u8 rate_classes;             // a bit for each supported rate
  float photodiode_limit;      // 0 or less: not checked
  // For each supported rate, the least ratio of the LED's light to the noise, and to the daylight
  // (`daylight_limits`); infinite: not checked.
  float noise_limits[4], daylight_limits[4];
};
#pragma pack(pop)
static_assert(sizeof(AgcSettings) == 43);

// Returns the index of a rate's limits, which are stored only for supported rates.
constexpr u32 agc_bit_rank(u32 bit, u32 mask) {
  return static_cast<u32>(std::popcount(mask & ((2u << bit) - 1))) - 1;
}
constexpr u32 agc_rate_limit_index(const AgcSettings& settings, u32 rate_class) {
  const u32 rank = agc_bit_rank(rate_class, settings.rate_classes);
  return rank < 4 ? rank : 3;
}
constexpr float noise_limit(const AgcSettings& settings, u32 rate_class) {
  return settings.noise_limits[agc_rate_limit_index(settings, rate_class)];
}
constexpr float daylight_limit(const AgcSettings& settings, u32 rate_class) {
  return settings.daylight_limits[agc_rate_limit_index(settings, rate_class)];
}

constexpr bool is_tuned(const AgcSettings& settings) {
  return settings.state == kAgcTuned || settings.state == kAgcTunedAtRateOfOtherClient;
}
// Returns whether the state is kAgcFixed, kAgcMerged or kAgcMergedAtRateOfOtherClient.
constexpr bool has_fixed_current(const AgcSettings& settings) { return settings.state % 3 == 0; }

// Clients of gain control. The host uses the same numbers.
enum AgcClientNumber : u32 {
  kAgcContinuousHeartRateClient = 0,
  kAgcBandPassClient = 1,
  kAgcTachogramClient = 3,
  kAgcDrosselClient = 4,
  kAgcVandrelClient = 5,
  kAgcLightCheckClient = 6,
  kAgcQuickContactCheckClient = 7,
  kAgcContactClient = 8,
  // The algorithms of kAgcFastGainControlClient and kAgcSlowGainControlClient do not evaluate samples. They only keep
  // the gains up to date for other algorithms.
  kAgcFastGainControlClient = 9,
  kAgcSlowGainControlClient = 10,
  kAgcVandrelPauseClient = 23,
  kAgcFirstPimboClient = 24,
  kAgcSecondPimboClient = 25,
  kAgcHostClient = 26,
  kAgcThirdPimboClient = 27,
};
constexpr u32 kAgcClientCount = 28;
constexpr u32 kAgcMeasurementCount = 44, kAgcSampleCodeCount = 4 * kAgcMeasurementCount;

u32 agc_client_priority(u32 client);  // returns the priority; a lower value has precedence
// Returns the request for the client's measurements, as a bit mask for the arbiter (arbiter.h), which configures the
// front end.
u64 agc_client_key(u32 client, u32 shared_rate);
// Returns null if the client does not use the measurement and photodiode of this sample code, see sample_code().
const AgcSettings* agc_client_settings(u32 client, u32 code);

bool agc_client_uses_measurement(u32 client, u32 measurement);

// The host controls measurements as the client kAgcHostClient. A slot assigns agc_host_settings[settings] to a
// measurement and photodiode (`code`, see sample_code()).
struct AgcHostMeasurementSlot {
  u16 code;
  u8 settings;
};
extern AgcSettings agc_host_settings[64];
extern AgcHostMeasurementSlot agc_host_slots[64];
extern u8 agc_host_slot_count;
// Creates settings with this current and gain only, instead of a range of gains.
void agc_test_config(u8 state, u8 current, u8 gain, u8 rate_class, AgcSettings* settings);
