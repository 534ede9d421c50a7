// How the microphones are driven. The host may replace it as a whole.
#pragma once
#include <bit>

#include "hub/audio/drivers/pdm_stream.h"
#include "hub/audio/microphone/protocol.h"

struct [[gnu::packed]] ClockSettings {
  u32 source = 'off ';  // four characters
  u32 frequency = 0;    // Hz
  bool operator==(const ClockSettings&) const = default;
};

struct [[gnu::packed]] MicrophoneSettings {
  u32 reserved;
  ClockSettings clock;
  DecimatorFilter filter;
  PdmStream::Channels channels;
  u8 reserved2[12];
  MicrophoneFigures turn_on_times, settle_times;  // ms
  MicrophoneFigures sensitivities, calibrations;  // dB, of type float
  u8 reserved3[5];
};
static_assert(offsetof(MicrophoneSettings, turn_on_times) == 530 && sizeof(MicrophoneSettings) == 631);

// Each stage averages over what it leaves out, twice.
constexpr DecimatorFilter averaging_filter(const std::array<u8, 3>& ratios) {
  constexpr s32 kOne = 1 << 23;
  DecimatorFilter filter{.ratios = ratios, .sample_bits = 16, .burst = 4};
  for (u32 stage = 0; stage < 3; ++stage) {
    const s32 ratio = ratios[stage];
    filter.lengths[stage] = static_cast<u8>(2 * ratio - 1);
    for (s32 i = 1; i < 2 * ratio; ++i) {
      const s32 weight = i < ratio ? i : 2 * ratio - i;
      filter.coefficients[filter.coefficient_count++] = kOne / (ratio * ratio) * weight;
    }
  }
  return filter;
}

// Both make 16 kHz, of 960 kHz and of the 2.4 MHz of a better clock.
constexpr MicrophoneSettings default_microphone_settings() {
  return {.clock = {'plla', 960'000},
          .filter = averaging_filter({5, 4, 3}),
          .settle_times = {1, {50}},
          .sensitivities = {1, {std::bit_cast<u32>(120.0f)}},
          .calibrations = {1, {std::bit_cast<u32>(0.0f)}}};
}
constexpr DecimatorFilter default_filter_of_better_clock() { return averaging_filter({5, 5, 6}); }
