#include "sense/heart_rate/algorithms/lights.h"

#include "kernel/crash.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/variants/second_generation/heart_rate/faults.h"

// A sample's code is 2 * measurement, plus 1 for the second half of the photodiodes.
namespace {
constexpr ChannelSampleCodes kTachogramChannelCodes[] = {{8}, {11}, {12}, {15}};
constexpr ChannelSampleCodes kBandPassChannelCodes[] = {{8}, {26}};
// Host tools expect each of the band-pass stream's channels twice.
constexpr ChannelSampleCodes kRecordedBandPassChannelCodes[] = {{8}, {8}, {26}, {26}};
constexpr ChannelSampleCodes kSpotMeasurementChannelCodes[] = {{33}, {26}, {1}, {0}},
                             kRotatedSpotMeasurementChannelCodes[] = {{8}, {31}, {0}, {1}};

constexpr u32 measurement_mask(std::span<const ChannelSampleCodes> channels) {
  u32 measurements = 0;
  for (const auto& [code, none] : channels) measurements |= 1u << code / 2;
  // Frames are ignored while gain control adjusts one of these measurements. Measurement 0 is left out, because gain
  // control never adjusts it.
  return measurements & ~1u;
}
constexpr AlgorithmLights make_algorithm_lights(std::span<const ChannelSampleCodes> channels, u64 scan) {
  return {.channels = channels,
          .measurements = measurement_mask(channels),
          .slow = scan << 32 | 4,
          .fast = scan << 32 | 8,
          .doubtful_is_missing = true,
          .reports_clipped = true};
}
constexpr AlgorithmLights make_band_pass_lights() {
  AlgorithmLights result = make_algorithm_lights(kBandPassChannelCodes, 16);
  result.recorded = kRecordedBandPassChannelCodes;
  return result;
}
constexpr AlgorithmLights kSpotMeasurementLights =
                              make_algorithm_lights(kSpotMeasurementChannelCodes, 0x2000),
                          kRotatedSpotMeasurementLights =
                              make_algorithm_lights(kRotatedSpotMeasurementChannelCodes, 0x1000);

// Chosen when Drossel starts, by the side on which the watch is worn.
const AlgorithmLights* spot_measurement_lights = &kRotatedSpotMeasurementLights;

constexpr u8 kUnknownWristSide = 2;
}  // namespace

constinit const AlgorithmLights kTachogramLights = make_algorithm_lights(kTachogramChannelCodes, 32),
                                kBandPassLights = make_band_pass_lights();
constinit const bool kLitValueIsFirst = true, kMustRoundFilteredMotion = true;

const AlgorithmLights& drossel_lights() {
  const auto& contact = ferrane_settings.contact;
  if (contact.first_photodiode == kUnknownWristSide || contact.second_photodiode == kUnknownWristSide)
    KSQ_abort("[Drossel] Invalid Wrist/Merva Orientation");
  const bool is_turned = contact.first_photodiode != contact.second_photodiode;
  spot_measurement_lights = is_turned ? &kRotatedSpotMeasurementLights : &kSpotMeasurementLights;
  return *spot_measurement_lights;
}

bool optical_mode_fault_free(u64 status, u32 client) {
  const auto is_settled = [status](u32 measurements) { return !(status & measurements); };
  switch (client) {
    case kAgcContinuousHeartRateClient: return is_settled(1 << 2);
    case kAgcBandPassClient:
    case kAgcFastGainControlClient:
    case kAgcSlowGainControlClient: return is_settled(kBandPassLights.measurements);
    case kAgcTachogramClient: return is_settled(kTachogramLights.measurements);
    case kAgcDrosselClient: return is_settled(spot_measurement_lights->measurements);
    case kAgcQuickContactCheckClient: return is_settled(1 << 11);
    case kAgcContactClient: return is_settled(1 << 8);
    default: return true;
  }
}
