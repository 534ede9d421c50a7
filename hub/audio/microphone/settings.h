// Settings of the microphones. The host can replace the whole record.
#pragma once
#include <bit>

#include "hub/audio/drivers/pdm_stream.h"
#include "hub/audio/microphone/flat_filter.h"
#include "hub/audio/microphone/protocol.h"

struct [[gnu::packed]] ClockSettings {
  u32 source = 'off ';  // four-character code
  u32 frequency = 0;    // in Hz
  bool operator==(const ClockSettings&) const = default;
};

struct [[gnu::packed]] MicrophoneSettings {
  u32 reserved;
  ClockSettings clock;
  DecimatorFilter filter;
  PDMStream::Channels channels;
  u8 reserved2[12];
  PerMicrophoneValues turn_on_times, settle_times;  // in ms
  PerMicrophoneValues sensitivities, calibrations;  // in dB, as floats
  u8 reserved3[5];
};
static_assert(offsetof(MicrophoneSettings, turn_on_times) == 530 && sizeof(MicrophoneSettings) == 631);

// The microphone's clock usually has 960 kHz, but 2.4 MHz while the chain 'hpai' is powered. These functions return the
// default settings for the usual clock, and the filter for the faster one. Both filters produce samples at 16 kHz.
constexpr MicrophoneSettings default_microphone_settings() {
  return {.clock = {'plla', 960'000},
          .filter = make_flat_response_filter({5, 4, 3}),
          .settle_times = {1, {50}},
          .sensitivities = {1, {std::bit_cast<u32>(120.0f)}},
          .calibrations = {1, {std::bit_cast<u32>(0.0f)}}};
}
constexpr DecimatorFilter default_fast_clock_filter() { return make_flat_response_filter({10, 5, 3}); }
