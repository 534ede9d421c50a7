#include <algorithm>

#include "sense/optical/gain_control/generation.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/variants/first_generation/optical/measurements.h"

namespace {
constexpr AgcMeasurementInfo green_measurement(u8 position) {
  return {.light = kGreenLight, .first_current = 32, .position = position};
}
constexpr AgcMeasurementInfo red_measurement(u8 position) {
  return {.light = kRedLight, .first_current = 64, .position = position};
}
constexpr AgcMeasurementInfo infrared_measurement(u8 position = AgcMeasurementInfo::kNoLedPosition) {
  return {.light = kInfraredLight, .first_current = 43, .position = position};
}
constexpr AgcMeasurementInfo measurement_of_light(u8 light) { return {.light = light}; }
constexpr AgcMeasurementInfo slow_measurement(u8 light, u8 current,
                                              u8 position = AgcMeasurementInfo::kNoLedPosition) {
  return {.light = light, .first_current = current, .position = position, .is_slow = true};
}

constinit AgcMeasurementInfo measurements[kAgcMeasurementCount] = {measurement_of_light(kDark),
                                                                   green_measurement(0),
                                                                   green_measurement(1),
                                                                   green_measurement(2),
                                                                   green_measurement(3),
                                                                   red_measurement(0),
                                                                   red_measurement(1),
                                                                   red_measurement(2),
                                                                   red_measurement(3),
                                                                   infrared_measurement(0),
                                                                   infrared_measurement(1),
                                                                   infrared_measurement(2),
                                                                   infrared_measurement(3),
                                                                   measurement_of_light(4),
                                                                   measurement_of_light(5),
                                                                   measurement_of_light(8),
                                                                   measurement_of_light(3),
                                                                   measurement_of_light(3),
                                                                   infrared_measurement(),
                                                                   infrared_measurement(),
                                                                   infrared_measurement(),
                                                                   infrared_measurement(),
                                                                   slow_measurement(3, 19),
                                                                   slow_measurement(3, 14),
                                                                   slow_measurement(kInfraredLight, 14, 3),
                                                                   slow_measurement(kInfraredLight, 14, 3)};

constexpr AgcSettings kHeartRateSettingsAt8Hz = agc_heart_rate_settings(0),
                      kHeartRateSettingsAt64Hz = agc_heart_rate_settings(3),
                      kHeartRateSettingsAt256Hz = agc_heart_rate_settings(5),
                      kMaxLightSettingsAt8Hz = agc_max_light_settings(0),
                      kMaxLightSettingsAt256Hz = agc_max_light_settings(5);
// For the Pimbo clients. Their lights are measured at the rate of another algorithm, 64 or 256 times per second, so
// these settings suit both rates.
constexpr AgcSettings kHeartRateSettingsAtAnyRate = agc_heart_rate_settings(3, 5);

constexpr u8 kContinuousSampleCodes[] = {92, 94}, kGreenSampleCodes[] = {4, 5, 9, 10, 14, 15, 16, 19},
             kSkinSampleCodes[] = {89, 91},
             kGreenAndContinuousSampleCodes[] = {4, 5, 9, 10, 14, 15, 16, 19, 92, 94},
             kGreenRedAndInfraredSampleCodes[] = {4,  5,  9,  10, 14, 15, 16, 19, 20, 21, 22, 23, 24, 25,
                                                  26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39,
                                                  40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51},
             kLightCheckSampleCodes[] = {96, 97, 98, 99, 100, 101, 102, 103};

constexpr AgcClientInfo kAgcClients[] = {
    {kAgcContinuousHeartRateClient, 1, kContinuousSampleCodes, kHeartRateSettingsAt8Hz},
    {kAgcBandPassClient, 2, kGreenSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcTachogramClient, 1, kGreenSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcDrosselClient, 1, kGreenSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcVandrelClient, 1, kGreenRedAndInfraredSampleCodes, kMaxLightSettingsAt256Hz},
    {kAgcLightCheckClient, 1, kLightCheckSampleCodes, kMaxLightSettingsAt8Hz},
    {kAgcContactClient, 1, kSkinSampleCodes, kMaxLightSettingsAt8Hz},
    {kAgcFastGainControlClient, 10, kGreenSampleCodes, kHeartRateSettingsAt256Hz},
    {kAgcSlowGainControlClient, 250, kGreenSampleCodes, kHeartRateSettingsAt64Hz},
    {kAgcFirstPimboClient, 240, kGreenAndContinuousSampleCodes, kHeartRateSettingsAtAnyRate},
    {kAgcSecondPimboClient, 240, kGreenAndContinuousSampleCodes, kHeartRateSettingsAtAnyRate},
    {kAgcThirdPimboClient, 240, kGreenRedAndInfraredSampleCodes, kHeartRateSettingsAtAnyRate}};
}  // namespace

constinit const AgcHardwareTraits kAgcHardwareTraits{measurements, kAgcClients, quolla_get_hw_cal_led_idx};

void agc_set_host_measurement(u32 number, u32 kind, bool is_monitored) {
  constexpr u32 kFirst = 28, kNone = 15;
  AgcMeasurementInfo& measurement = measurements[kFirst + number];
  const u8 position = static_cast<u8>(kind % 4);
  if (kind == kNone)
    measurement = measurement_of_light(kDark);
  else if (is_monitored)
    measurement = kind < 4 ? red_measurement(position) : green_measurement(position);
  else if (kind < 4)
    measurement = infrared_measurement(position);
  else
    measurement = measurement_of_light(kind == 4 ? u8{3} : u8{kUnclassifiedLight});
}

u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr struct {
    u8 client;
    u64 at_64, otherwise;
  } kKeys[] = {{kAgcContinuousHeartRateClient, 0x2'0001'0000'0002, 0x2'0001'0000'0002},
               {kAgcBandPassClient, 0x4'0004'0000'0004, 0x10'0010'0000'0010},
               {kAgcTachogramClient, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {kAgcDrosselClient, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {kAgcVandrelClient, 0x80'0080'0000'0340, 0x80'0080'0000'0380},
               {kAgcContactClient, 0x20'0000'4001, 0x20'0000'4001},
               {kAgcFastGainControlClient, 0x10'0000'0010, 0x10'0000'0010},
               {kAgcSlowGainControlClient, 0x4'0000'0004, 0x4'0000'0004},
               {kAgcVandrelPauseClient, 0x40'0040'0000'4001, 0x40'0040'0000'4001},
               {kAgcFirstPimboClient, 0x8000, 0x8000},
               {kAgcSecondPimboClient, 0x1'0000, 0x2'0000},
               {kAgcHostClient, 0x8'0000, 0x8'0000},
               {kAgcThirdPimboClient, 0x100'0100'0004'0000, 0x100'0100'0010'0000}};
  const auto found = std::ranges::find(kKeys, client, [](const auto& row) { return row.client; });
  if (found == std::end(kKeys)) return 0;
  return shared_rate == 64 ? found->at_64 : found->otherwise;
}
