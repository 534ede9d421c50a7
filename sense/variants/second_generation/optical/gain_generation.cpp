#include "sense/optical/gain_control/generation.h"
#include "sense/variants/second_generation/optical/hal.h"

namespace {
constexpr AgcMeasurement kOther, kGreen{.light = kGreenLight, .first_current = 32},
    kSlow{.light = kInfraredLight, .first_current = 19, .is_slow = true};
constexpr AgcMeasurement kMeasurements[] = {kOther, kOther, kSlow,  kOther, kGreen, kGreen, kGreen,
                                            kGreen, kSlow,  kSlow,  kSlow,  kSlow,  kOther, kGreen,
                                            kGreen, kGreen, kGreen, kGreen, kGreen};

constexpr AgcSettings kAt8 = agc_tuned(0), kAt64 = agc_tuned(3), kAt256 = agc_tuned(5);
// Those who look after the measurements of others take their rate.
constexpr AgcSettings kAtAnyRate = agc_tuned(3, 5);
// The detector of skin contact wants 17 to 57 percent of the range, and from gain 3 the next one is 1.
constexpr AgcSettings kAtSkin = [] {
  AgcSettings settings = agc_tuned(0);
  settings.dark_limit = 60;
  settings.light_limit = 54;
  return settings;
}();

// Both halves of each measurement.
constexpr u8 kContinuous[] = {8, 9}, kBandPass[] = {16, 17, 52, 53},
             kTachogram[] = {16, 17, 20, 21, 24, 25, 28, 29}, kSpot[] = {16, 17, 52, 53, 60, 61, 64, 65},
             kQuickSkin[] = {44, 45}, kSkin[] = {32, 33},
             kPimbo[] = {16, 17, 20, 21, 24, 25, 28, 29, 52, 53, 56, 57, 60, 61, 64, 65, 68, 69, 72, 73};

constexpr AgcClient kClients[] = {
    {0, 1, kContinuous, kAt8},  {1, 2, kBandPass, kAt256},   {3, 1, kTachogram, kAt256},
    {4, 1, kSpot, kAt256},      {7, 1, kQuickSkin, kAtSkin}, {8, 1, kSkin, kAtSkin},
    {9, 10, kBandPass, kAt256}, {10, 250, kBandPass, kAt64}, {25, 240, kPimbo, kAtAnyRate}};
}  // namespace

constinit const AgcGeneration kAgcGeneration{
    .measurements = kMeasurements,
    .clients = kClients,
    .brightness = hal_led_power,
    .follower = 25,
    .followed = 1 << 0 | 1 << 1 | 1 << 3 | 1 << 4 | 1 << 9 | 1 << 10};

// The keys by which the measurements are asked for.
u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr u32 kPimboClient = 25;
  constexpr u64 kSlow = u64{1} << 42 | 1 << 7, kFast = u64{1} << 42 | 1 << 8;
  if (client != kPimboClient) return 0;
  return shared_rate == 64 ? kSlow : kFast;
}
