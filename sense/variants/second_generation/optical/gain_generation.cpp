#include "sense/optical/gain_control/generation.h"
#include "sense/variants/second_generation/optical/hal.h"

namespace {
constexpr AgcMeasurementInfo kDefaultMeasurement,
    kGreenMeasurement{.light = kGreenLight, .first_current = 32},
    kInfraredMeasurement{.light = kInfraredLight, .first_current = 43},
    kSlowMeasurement{.light = kInfraredLight, .first_current = 19, .is_slow = true};
constexpr AgcMeasurementInfo kGainControlMeasurements[] = {
    kDefaultMeasurement, kDefaultMeasurement, kSlowMeasurement,    kDefaultMeasurement, kGreenMeasurement,
    kGreenMeasurement,   kGreenMeasurement,   kGreenMeasurement,   kSlowMeasurement,    kSlowMeasurement,
    kSlowMeasurement,    kSlowMeasurement,    kDefaultMeasurement, kGreenMeasurement,   kGreenMeasurement,
    kGreenMeasurement,   kGreenMeasurement,   kGreenMeasurement,   kGreenMeasurement,   kInfraredMeasurement,
    kInfraredMeasurement};

constexpr AgcSettings kHeartRateSettingsAt8Hz = agc_heart_rate_settings(0),
                      kHeartRateSettingsAt64Hz = agc_heart_rate_settings(3),
                      kHeartRateSettingsAt256Hz = agc_heart_rate_settings(5);
// These settings are for a client that tunes the light of other algorithms, which measure 64 or 256 times per second.
constexpr AgcSettings kHeartRateSettingsAtAnyRate = agc_heart_rate_settings(3, 5);
// Skin contact is detected with light at 17 to 57 percent of the range. Gain control therefore reduces the gain when
// the light exceeds 54 percent. The largest step, from gain 3 to gain 1, reduces this to 18 percent, which is still
// enough.
constexpr AgcSettings kSkinContactSettings = [] {
  AgcSettings settings = agc_max_light_settings(0);
  settings.dark_limit = 60;
  settings.light_limit = 54;
  return settings;
}();

// The gains that each client tunes: two for each of its measurements, one for each half of the photodiodes. Their
// numbers are 4 * measurement + half.
constexpr u8 kContinuousSampleCodes[] = {8, 9}, kBandPassSampleCodes[] = {16, 17, 52, 53},
             kTachogramSampleCodes[] = {16, 17, 20, 21, 24, 25, 28, 29},
             kSpotSampleCodes[] = {16, 17, 52, 53, 60, 61, 64, 65},
             kQuickContactCheckSampleCodes[] = {44, 45}, kSkinContactSampleCodes[] = {32, 33},
             kPimboSampleCodes[] = {16, 17, 20, 21, 24, 25, 28, 29, 52, 53, 56, 57,
                                    60, 61, 64, 65, 68, 69, 72, 73, 76, 77, 80, 81};

constexpr AgcClientInfo kAgcClients[] = {
    {kAgcContinuousHeartRateClient, 1, kContinuousSampleCodes, kHeartRateSettingsAt8Hz},
    {kAgcBandPassClient, 2, kBandPassSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcTachogramClient, 1, kTachogramSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcDrosselClient, 1, kSpotSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcQuickContactCheckClient, 1, kQuickContactCheckSampleCodes, kSkinContactSettings},
    {kAgcContactClient, 1, kSkinContactSampleCodes, kSkinContactSettings},
    {kAgcFastGainControlClient, 10, kBandPassSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcSlowGainControlClient, 250, kBandPassSampleCodes, kHeartRateSettingsAt64Hz},
    {kAgcSecondPimboClient, 240, kPimboSampleCodes, kHeartRateSettingsAtAnyRate}};
}  // namespace

constinit const AgcHardwareTraits kAgcHardwareTraits{
    .measurements = kGainControlMeasurements,
    .clients = kAgcClients,
    .brightness = hal_led_power,
    .follower = kAgcSecondPimboClient,
    .followed = 1 << kAgcContinuousHeartRateClient | 1 << kAgcBandPassClient | 1 << kAgcTachogramClient |
                1 << kAgcDrosselClient | 1 << kAgcFastGainControlClient | 1 << kAgcSlowGainControlClient};

// Returns the request key for the additional measurements that gain control needs for this client; 0: it needs none.
u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr u64 kSlow = u64{1} << 42 | 1 << 7, kFast = u64{1} << 42 | 1 << 8;
  if (client != kAgcSecondPimboClient) return 0;
  return shared_rate == 64 ? kSlow : kFast;
}
