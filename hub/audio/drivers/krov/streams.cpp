#include "hub/audio/drivers/krov/streams.h"

#include <array>

#include "hub/audio/drivers/mca/stream.h"
#include "hub/audio/drivers/switches.h"

namespace krov {
namespace {
using enum AudioWindow;

// Twelve connects receive and two transmit. Each follows a frame generator of its own number.
constexpr u32 kReceivers = 12, kTransmitters = 2, kConnects = kReceivers + kTransmitters;
constexpr auto kConnectSwitches = [] {
  constexpr u32 kFrameSources = 0x120, kEnables = 0x37C, kFirstTransmitter = 18;
  std::array<RegisterSwitch, kConnects + 1> switches{};
  for (u32 i = 0; i < kConnects; ++i)
    switches[i] = {krov_wrapper,
                   kFrameSources + 4 * i,
                   ~0u,
                   i < kReceivers ? i : kFirstTransmitter + i - kReceivers,
                   0,
                   0,
                   true};
  constexpr u32 kAll = ((1 << kReceivers) - 1) | ((1 << kTransmitters) - 1) << 16;
  switches[kConnects] = {krov_wrapper, kEnables, kAll, kAll};
  return switches;
}();

// To the amplifier: a frame has 249 clocks and begins with one of them.
constexpr mca::MasterClock kMasterClock{
    .clock = 'mck0', .source = 'xi0 ', .pins = 0, .frequency = 12'000'000};
constexpr mca::ClockGenerator kClock{.generator = 'ckg0', .source = 'mck0', .divisor = 1, .pins = 1};
constexpr mca::FrameGenerator kFrames{
    .generator = 'syn0', .source = 'ckg0', .flags = {1, 1}, .phases = {1, 249}};
constexpr auto kUnits = [] {
  constexpr u32 kReceiving[] = {'lc0a', 'lc0b', 'lc1a', 'lc1b', 'lc2a', 'lc2b'},
                kSending[] = {'lc0a', 'lc0b'};
  std::array<mca::SerialUnit, 8> units{};
  auto* next = units.begin();
  for (const u32 id : kReceiving) *next++ = {.unit = id, .pins = 1, .bits = 16, .channels = 3};
  for (const u32 id : kSending)
    *next++ = {.unit = id, .transmits = true, .pins = 1, .bits = 24, .channels = 3};
  return units;
}();
constexpr mca::Stream kHaptic{&kMasterClock, &kClock, &kFrames, kUnits};
constinit MCAStream haptic_stream(kHaptic);
}  // namespace

IoStatus enable_connects(bool on) {
  const IoStatus status = enable(kConnectSwitches, on);
  if (!on || status != IoStatus::ok) return status;
  constexpr u32 kMailboxes = 0xF0'1000 + 8 * kReceivers;
  for (u32 i = 0; i < kTransmitters; ++i)
    for (int times = 0; times < 2; ++times) change_bits(krov_memory, kMailboxes + 8 * i, ~0u, 0);
  return status;
}

IoStatus enable_serial_data(bool on) { return haptic_stream.startData(on); }
IoStatus enable_serial_clocks(bool on) { return haptic_stream.enableSyncClocks(on); }
}  // namespace krov
