#include <algorithm>

#include "sense/optical/gain_control/generation.h"
#include "sense/optical/gain_control/lamps.h"
#include "sense/variants/first_generation/optical/measurements.h"

namespace {
constexpr AgcMeasurement green(u8 position) {
  return {.light = kGreenLight, .first_current = 32, .position = position};
}
constexpr AgcMeasurement red(u8 position) {
  return {.light = kRedLight, .first_current = 64, .position = position};
}
constexpr AgcMeasurement infrared(u8 position = AgcMeasurement::kNoPosition) {
  return {.light = kInfraredLight, .first_current = 43, .position = position};
}
constexpr AgcMeasurement other(u8 light) { return {.light = light}; }
constexpr AgcMeasurement slow(u8 light, u8 current, u8 position = AgcMeasurement::kNoPosition) {
  return {.light = light, .first_current = current, .position = position, .is_slow = true};
}

constinit AgcMeasurement measurements[kAgcMeasurements] = {other(kDark),
                                                           green(0),
                                                           green(1),
                                                           green(2),
                                                           green(3),
                                                           red(0),
                                                           red(1),
                                                           red(2),
                                                           red(3),
                                                           infrared(0),
                                                           infrared(1),
                                                           infrared(2),
                                                           infrared(3),
                                                           other(4),
                                                           other(5),
                                                           other(8),
                                                           other(3),
                                                           other(3),
                                                           infrared(),
                                                           infrared(),
                                                           infrared(),
                                                           infrared(),
                                                           slow(3, 19),
                                                           slow(3, 14),
                                                           slow(kInfraredLight, 14, 3),
                                                           slow(kInfraredLight, 14, 3)};

constexpr AgcSettings kAt8 = agc_for_pulse(0), kAt64 = agc_for_pulse(3), kAt256 = agc_for_pulse(5),
                      kBrightAt8 = agc_brightest(0), kBrightAt256 = agc_brightest(5);
// For the Pimbo clients. Their lights are measured at the rate of another algorithm, 64 or 256 times per second, so
// these settings suit both rates.
constexpr AgcSettings kAtAnyRate = agc_for_pulse(3, 5);

constexpr u8 kWrist[] = {92, 94}, kGreen[] = {4, 5, 9, 10, 14, 15, 16, 19}, kSkin[] = {89, 91},
             kGreenAndWrist[] = {4, 5, 9, 10, 14, 15, 16, 19, 92, 94},
             kPulseAndColours[] = {4,  5,  9,  10, 14, 15, 16, 19, 20, 21, 22, 23, 24, 25,
                                   26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39,
                                   40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51},
             kLightCheck[] = {96, 97, 98, 99, 100, 101, 102, 103};

constexpr AgcClient kClients[] = {{kAgcContinuousClient, 1, kWrist, kAt8},
                                  {kAgcBandPassClient, 2, kGreen, kAt256},
                                  {kAgcTachogramClient, 1, kGreen, kAt256},
                                  {kAgcDrosselClient, 1, kGreen, kAt256},
                                  {kAgcVandrelClient, 1, kPulseAndColours, kBrightAt256},
                                  {kAgcLightCheckClient, 1, kLightCheck, kBrightAt8},
                                  {kAgcContactClient, 1, kSkin, kBrightAt8},
                                  {kAgcFastLightClient, 10, kGreen, kAt256},
                                  {kAgcSlowLightClient, 250, kGreen, kAt64},
                                  {kAgcFirstPimboClient, 240, kGreenAndWrist, kAtAnyRate},
                                  {kAgcSecondPimboClient, 240, kGreenAndWrist, kAtAnyRate},
                                  {kAgcThirdPimboClient, 240, kPulseAndColours, kAtAnyRate}};
}  // namespace

constinit const AgcGeneration kAgcGeneration{measurements, kClients, quolla_get_hw_cal_led_idx};

void agc_describe_host_measurement(u32 number, u32 kind, bool is_watched) {
  constexpr u32 kFirst = 28, kNone = 15;
  AgcMeasurement& measurement = measurements[kFirst + number];
  const u8 position = static_cast<u8>(kind % 4);
  if (kind == kNone)
    measurement = other(kDark);
  else if (is_watched)
    measurement = kind < 4 ? red(position) : green(position);
  else if (kind < 4)
    measurement = infrared(position);
  else
    measurement = other(kind == 4 ? u8{3} : u8{kOtherLight});
}

u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr struct {
    u8 client;
    u64 at_64, otherwise;
  } kKeys[] = {{kAgcContinuousClient, 0x2'0001'0000'0002, 0x2'0001'0000'0002},
               {kAgcBandPassClient, 0x4'0004'0000'0004, 0x10'0010'0000'0010},
               {kAgcTachogramClient, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {kAgcDrosselClient, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {kAgcVandrelClient, 0x80'0080'0000'0340, 0x80'0080'0000'0380},
               {kAgcContactClient, 0x20'0000'4001, 0x20'0000'4001},
               {kAgcFastLightClient, 0x10'0000'0010, 0x10'0000'0010},
               {kAgcSlowLightClient, 0x4'0000'0004, 0x4'0000'0004},
               {kAgcVandrelRestClient, 0x40'0040'0000'4001, 0x40'0040'0000'4001},
               {kAgcFirstPimboClient, 0x8000, 0x8000},
               {kAgcSecondPimboClient, 0x1'0000, 0x2'0000},
               {kAgcHostClient, 0x8'0000, 0x8'0000},
               {kAgcThirdPimboClient, 0x100'0100'0004'0000, 0x100'0100'0010'0000}};
  const auto found = std::ranges::find(kKeys, client, [](const auto& row) { return row.client; });
  if (found == std::end(kKeys)) return 0;
  return shared_rate == 64 ? found->at_64 : found->otherwise;
}
