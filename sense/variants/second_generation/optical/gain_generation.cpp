#include "sense/optical/gain_control/generation.h"
#include "sense/variants/second_generation/optical/hal.h"

namespace {
constexpr AgcMeasurement kOther, kGreen{.light = kGreenLight, .first_current = 32},
    kInfrared{.light = kInfraredLight, .first_current = 43},
    kSlow{.light = kInfraredLight, .first_current = 19, .is_slow = true};
constexpr AgcMeasurement kGainMeasurements[] = {kOther, kOther, kSlow,  kOther, kGreen, kGreen,    kGreen,
                                                kGreen, kSlow,  kSlow,  kSlow,  kSlow,  kOther,    kGreen,
                                                kGreen, kGreen, kGreen, kGreen, kGreen, kInfrared, kInfrared};

constexpr AgcSettings kAt8 = agc_for_pulse(0), kAt64 = agc_for_pulse(3), kAt256 = agc_for_pulse(5);
// These settings are for a client that tunes the light of other algorithms, which measure 64 or 256 times per second.
constexpr AgcSettings kAtAnyRate = agc_for_pulse(3, 5);
// Skin contact is detected with light at 17 to 57 percent of the range. Gain control therefore reduces the gain when
// the light exceeds 54 percent. The largest step, from gain 3 to gain 1, reduces this to 18 percent, which is still
// enough.
constexpr AgcSettings kAtSkin = [] {
  AgcSettings settings = agc_brightest(0);
  settings.dark_limit = 60;
  settings.light_limit = 54;
  return settings;
}();

// The gains that each client tunes: two for each of its measurements, one for each half of the photodiodes. Their
// numbers are 4 * measurement + half.
constexpr u8 kContinuousGains[] = {8, 9}, kBandPassGains[] = {16, 17, 52, 53},
             kTachogramGains[] = {16, 17, 20, 21, 24, 25, 28, 29},
             kSpotGains[] = {16, 17, 52, 53, 60, 61, 64, 65}, kQuickSkinGains[] = {44, 45},
             kSkinGains[] = {32, 33}, kPimboGains[] = {16, 17, 20, 21, 24, 25, 28, 29, 52, 53, 56, 57,
                                                       60, 61, 64, 65, 68, 69, 72, 73, 76, 77, 80, 81};

constexpr AgcClient kClients[] = {
    {kAgcContinuousClient, 1, kContinuousGains, kAt8},    {kAgcBandPassClient, 2, kBandPassGains, kAt256},
    {kAgcTachogramClient, 1, kTachogramGains, kAt256},    {kAgcDrosselClient, 1, kSpotGains, kAt256},
    {kAgcQuickCheckClient, 1, kQuickSkinGains, kAtSkin},  {kAgcContactClient, 1, kSkinGains, kAtSkin},
    {kAgcFastLightClient, 10, kBandPassGains, kAt256},    {kAgcSlowLightClient, 250, kBandPassGains, kAt64},
    {kAgcSecondPimboClient, 240, kPimboGains, kAtAnyRate}};
}  // namespace

constinit const AgcGeneration kAgcGeneration{.measurements = kGainMeasurements,
                                             .clients = kClients,
                                             .brightness = hal_led_power,
                                             .follower = kAgcSecondPimboClient,
                                             .followed = 1 << kAgcContinuousClient | 1 << kAgcBandPassClient |
                                                         1 << kAgcTachogramClient | 1 << kAgcDrosselClient |
                                                         1 << kAgcFastLightClient | 1 << kAgcSlowLightClient};

// Returns the request key for the additional measurements that gain control needs for this client; 0: it needs none.
u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr u64 kSlow = u64{1} << 42 | 1 << 7, kFast = u64{1} << 42 | 1 << 8;
  if (client != kAgcSecondPimboClient) return 0;
  return shared_rate == 64 ? kSlow : kFast;
}
