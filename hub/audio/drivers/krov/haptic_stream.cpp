#include "hub/audio/drivers/krov/haptic_stream.h"

#include <array>

namespace {
// Stream to the amplifier: a frame has 250 clocks, and the first clock marks its start.
constexpr mca::StreamMasterClock kHapticMasterClock{
    .clock = 'mck0', .source = 'xi0 ', .pins = 0, .frequency = 12'000'000};
constexpr mca::StreamClock kHapticClock{.generator = 'ckg0', .source = 'mck0', .divisor = 1, .pins = 1};
constexpr mca::StreamFrameFormat kHapticFrames{
    .generator = 'syn0', .source = 'ckg0', .flags = {1, 1}, .phases = {1, 249}};
constexpr auto kHapticSerialUnits = [] {
  constexpr u32 kReceiving[] = {'lc0a', 'lc0b', 'lc1a', 'lc1b', 'lc2a', 'lc2b'},
                kSending[] = {'lc0a', 'lc0b'};
  std::array<mca::StreamUnit, 8> units{};
  auto* next = units.begin();
  for (const u32 id : kReceiving) *next++ = {.unit = id, .pins = 1, .bits = 16, .channels = 3};
  for (const u32 id : kSending)
    *next++ = {.unit = id, .transmits = true, .pins = 1, .bits = 24, .channels = 3};
  return units;
}();
constexpr mca::Stream kHapticStream{&kHapticMasterClock, &kHapticClock, &kHapticFrames, kHapticSerialUnits};
}  // namespace

constinit MCAStream haptic_stream(kHapticStream);
