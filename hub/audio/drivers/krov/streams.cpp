#include "hub/audio/drivers/krov/streams.h"

#include <array>

#include "hub/audio/drivers/krov/connects.h"
#include "hub/audio/drivers/mca/stream.h"

namespace krov {
namespace {
constexpr u8 kReceivers = 12, kTransmitters = 2;
constexpr auto kConnects = [] {
  std::array<Connect, kReceivers + kTransmitters> connects{};
  for (u8 i = 0; i < connects.size(); ++i) {
    const bool transmits = i >= kReceivers;
    connects[i] = {.kind = Connect::serial,
                   .transmits = transmits,
                   .index = static_cast<u8>(transmits ? i - kReceivers : i),
                   .frame_generator = i,
                   .mode = !transmits};
  }
  return connects;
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

// What did not go off last time
IoStatus stop_rest() {
  if (haptic_stream.isSyncClocksEnabled())
    if (const IoStatus status = haptic_stream.enableSyncClocks(false); status != IoStatus::ok) return status;
  return haptic_stream.isDataStarted() ? haptic_stream.startData(false) : IoStatus::ok;
}
}  // namespace

IoStatus enable_connects(bool on) { return enable(kConnects, on); }
IoStatus enable_serial_data(bool on) {
  if (on)
    if (const IoStatus status = stop_rest(); status != IoStatus::ok) return status;
  return haptic_stream.startData(on);
}
IoStatus enable_serial_clocks(bool on) { return haptic_stream.enableSyncClocks(on); }
void stop_on_failure(bool on) { haptic_stream.setIsDebugEnabled(on); }
}  // namespace krov
