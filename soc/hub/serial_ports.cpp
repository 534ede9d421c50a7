#include "soc/hub/serial_ports.h"

#include "soc/hub/map.h"

namespace soc {
namespace {
constexpr u64 kStep = 0x4000;  // between ports, and between FIFOs
enum PortRegister : u64 {
  kClockGenerator = 0x000,
  kClockSource = 0x004,
  kFrameGenerator = 0x100,
  kPhases = 0x108,
  kReceivers = 0x200,
  kSenders = 0x300,
  kPins = 0x600,
  kOutputs = 0x608,
};
constexpr u32 kOn = 1, kReset = 2, kDataPin = 1 << 3, kClockPins = 3 << 1;
enum FifoRegister : u64 { kConfiguration = 0, kResets = 4, kLevels = 8, kSent = 0xC, kReceived = 0x10 };

constexpr u64 kMasterClocks = 0x35008;
constexpr u64 kMasterFrequencies[16] = {24'000'000, 24'000'000, 24'000'000, 12'000'000,
                                        12'000'000, 12'000'000, 6'000'000};

struct Format {
  u32 channels, bits;
};
constexpr Format format_of(u32 configuration) {
  constexpr u32 kBits[8] = {8, 16, 20, 24, 32, 32, 32, 32};
  return {(configuration & 0x3F) + 1, kBits[configuration >> 6 & 7]};
}
}  // namespace

SerialPorts::SerialPorts(Chip& chip) : chip_(chip) {
  chip.core.add_device(map::kSerialAudio, map::kSerialAudioSize, ports_);
  chip.core.add_device(map::kSerialFifos, map::kSerialFifosSize, fifos_);
}

u64 SerialPorts::frame_rate(u32 port) const {
  const auto get = [&](u64 offset) { return ports_.get(kStep * port + offset); };
  const u64 master = chip_.power_manager.get(map::in_power_manager(kMasterClocks + 4 * port));
  const u64 divisor = get(kClockSource) >> 8 & 0x1F, clocks = get(kPhases) + 1 + get(kPhases + 4) + 1;
  if (!(master >> 31 & 1) || !(get(kClockGenerator) & get(kFrameGenerator) & kOn) || !divisor) return 0;
  return kMasterFrequencies[master >> 24 & 15] / divisor / clocks;
}

bool SerialPorts::reaches_pins(u32 port) const {
  constexpr u32 kAll = kDataPin | kClockPins;
  return (ports_.get(kStep * port + kPins) & kAll) == kAll;
}

u32 SerialPorts::in_unit(u32 unit, u64 offset) const {
  return static_cast<u32>(ports_.get(kStep * (unit / 2) + 0x200 * (unit % 2) + offset));
}

void SerialPorts::catch_up() {
  for (u32 port = 0; port < frames_.size(); ++port) {
    Frames& frames = frames_[port];
    const u64 due = (chip_.now() - frames.started) * frames.rate / kSecond;
    for (; frames.count < due; ++frames.count)
      for (const u32 unit : {2 * port, 2 * port + 1}) move_frame(unit);
  }
}

void SerialPorts::move_frame(u32 number) {
  Unit& unit = units_[number];
  const auto shift = [&](u32 first) { return fifos_.get(kStep * number) >> first & 0x1F; };
  if (in_unit(number, kSenders) & kOn) {
    const auto [channels, bits] = format_of(in_unit(number, kSenders + 4));
    for (u32 i = 0; i < channels && !unit.to_send.empty(); ++i, unit.to_send.pop_front())
      for (u32 port = 0; port < std::size(sent); ++port)
        if (ports_.get(kStep * port + kOutputs) >> number & 1 && ports_.get(kStep * port + kPins) & kDataPin)
          sent[port].push_back(unit.to_send.front() << shift(0) >> (32 - bits));
  }
  if (in_unit(number, kReceivers) & kOn) {
    const auto [channels, bits] = format_of(in_unit(number, kReceivers + 8));
    for (u32 i = 0; i < channels && unit.received.size() < kDepth; ++i)
      unit.received.push_back(hear(number, unit.heard++) << (32 - bits) >> shift(8));
  }
}

void SerialPorts::Ports::write(u64 offset, int width, u64 value) {
  all.catch_up();
  const bool has_reset = offset % 0x100 == 0 && offset % kStep < kPins;
  set(offset, has_reset ? value & ~u64{kReset} : value, width);
  for (u32 port = 0; port < all.frames_.size(); ++port)
    if (const u64 rate = all.frame_rate(port); rate != all.frames_[port].rate)
      all.frames_[port] = {.rate = rate, .started = all.chip_.now()};
  if (all.changed) all.changed();
}

u64 SerialPorts::Fifos::read(u64 offset, int width) {
  all.catch_up();
  Unit& unit = all.units_[offset / kStep];
  switch (offset % kStep) {
    case kConfiguration: return get(offset, width) | kDepth << 24;
    case kLevels: return unit.to_send.size() | unit.received.size() << 16;
    case kReceived: {
      if (unit.received.empty()) return 0;
      const u32 word = unit.received.front();
      unit.received.pop_front();
      return word;
    }
    default: return get(offset, width);
  }
}

void SerialPorts::Fifos::write(u64 offset, int width, u64 value) {
  all.catch_up();
  Unit& unit = all.units_[offset / kStep];
  switch (offset % kStep) {
    case kResets:
      if (value & 1) unit.to_send.clear();
      if (value & 2) unit.received.clear();
      return;
    case kSent:
      if (unit.to_send.size() < kDepth) unit.to_send.push_back(static_cast<u32>(value));
      return;
    default: set(offset, value, width);
  }
}

}  // namespace soc
