#include "soc/hub/serial_ports.h"

#include "chip/hub.h"

namespace soc {
namespace {
constexpr u64 kRegisterStride = 0x4000;  // distance between the registers of two ports, and of two FIFOs
enum PortRegister : u64 {
  kClockGenerator = 0x000,
  kClockSource = 0x004,
  kFrameGenerator = 0x100,
  kClockPhases = 0x108,
  kReceivers = 0x200,
  kTransmitters = 0x300,
  kPins = 0x600,
  kPinClocks = 0x604,
  kOutputs = 0x608,
  kProcessorOutputs = 0x60C,
};
constexpr u32 kEnabledBit = 1, kResetBit = 2, kDataPinBit = 1 << 3, kClockPinBits = 3 << 1;
constexpr u32 kMasterClockSource = 0;  // the other clock sources are pins that are not driven on this board
enum FifoRegister : u64 {
  kConfiguration = 0,
  kResetControl = 4,
  kFillLevels = 8,
  kTransmitData = 0xC,
  kReceiveData = 0x10
};

constexpr u64 kMasterClockRegisters = 0x35008, kFirstPowerDomain = 0x880A8;
constexpr u64 kMasterClockFrequencies[16] = {24'000'000, 24'000'000, 24'000'000, 12'000'000,
                                             12'000'000, 12'000'000, 6'000'000};

struct SerialFormat {
  u32 channels, bits;
  u32 frames;  // number of the frame generator that the unit uses, counted from 1
};
constexpr SerialFormat serial_format(u32 configuration) {
  constexpr u32 kBits[8] = {8, 16, 20, 24, 32, 32, 32, 32};
  return {(configuration & 0x3F) + 1, kBits[configuration >> 6 & 7], configuration >> 16 & 7};
}
}  // namespace

SerialPorts::SerialPorts(Chip& chip) : chip_(chip) {
  for (u32 port = 0; port < std::size(ports_); ++port)
    chip.add_device(chip::kSerialAudioAddress + kRegisterStride * port, 0x1000, ports_[port],
                    {kFirstPowerDomain + 8 * port});
  chip.core.add_device(chip::kSerialFifosAddress, chip::kSerialFifosSize, fifos_);
}

u64 SerialPorts::frame_rate(u32 port) const {
  const auto get = [&](u64 offset) { return ports_[port].get(offset); };
  // `clock` is the number of the port whose clock generator times this port's frames.
  const u64 clock = (get(kFrameGenerator + 4) & 15) - 1;
  if (clock >= frames_.size() || !(get(kFrameGenerator) & kEnabledBit)) return 0;
  const u64 master = chip_.power_manager.get(kMasterClockRegisters + 4 * clock);
  const u64 selection = ports_[clock].get(kClockSource), divisor = selection >> 8 & 0x1F;
  const bool master_runs = master >> 31 & 1,
             generator_runs = ports_[clock].get(kClockGenerator) & kEnabledBit;
  if (!master_runs || !generator_runs || (selection & 7) != kMasterClockSource || !divisor) return 0;
  const u64 bits_per_frame = (get(kClockPhases) + 1) + (get(kClockPhases + 4) + 1);
  return kMasterClockFrequencies[master >> 24 & 15] / divisor / bits_per_frame;
}

bool SerialPorts::is_connected_to_pins(u32 port) const {
  constexpr u32 kAll = kDataPinBit | kClockPinBits;
  const u64 frames = (ports_[port].get(kPinClocks) >> 8 & 15) - 1;
  return (ports_[port].get(kPins) & kAll) == kAll && frames < frames_.size() && frame_rate(frames);
}

u32 SerialPorts::connected_processor_outputs(u32 port) const {
  if (!(ports_[port].get(kPins) & kDataPinBit)) return 0;
  return ports_[port].get(kProcessorOutputs) & 0xFFF;
}

u32 SerialPorts::unit_register(u32 unit, u64 offset) const {
  return static_cast<u32>(ports_[unit / 2].get(0x200 * (unit % 2) + offset));
}

void SerialPorts::transfer_until_now() {
  for (u32 generator = 0; generator < frames_.size(); ++generator) {
    FrameGenerator& frames = frames_[generator];
    const u64 due = (chip_.now() - frames.started) * frames.rate / kSecond;
    for (; frames.count < due; ++frames.count)
      for (u32 unit = 0; unit < kUnitCount; ++unit) {
        if (serial_format(unit_register(unit, kTransmitters + 4)).frames == generator + 1) send_frame(unit);
        if (serial_format(unit_register(unit, kReceivers + 8)).frames == generator + 1) receive_frame(unit);
      }
  }
}

void SerialPorts::send_frame(u32 number) {
  if (!(unit_register(number, kTransmitters) & kEnabledBit)) return;
  Unit& unit = units_[number];
  const u32 shift = fifos_.get(kRegisterStride * number) & 0x1F;
  const auto [channels, bits, _] = serial_format(unit_register(number, kTransmitters + 4));
  const auto reaches_port = [&](u32 port) {
    return ports_[port].get(kOutputs) >> number & 1 && ports_[port].get(kPins) & kDataPinBit;
  };
  for (u32 i = 0; i < channels && !unit.to_send.empty(); ++i) {
    const u32 sample = unit.to_send.front() << shift >> (32 - bits);
    unit.to_send.pop_front();
    for (u32 port = 0; port < std::size(sent); ++port)
      if (reaches_port(port)) sent[port].push_back(sample);
  }
}

// Receives a frame from the pins or units to which the receiver is connected. Without a connection, it receives
// silence.
void SerialPorts::receive_frame(u32 number) {
  if (!(unit_register(number, kReceivers) & kEnabledBit)) return;
  Unit& unit = units_[number];
  const u32 shift = fifos_.get(kRegisterStride * number) >> 8 & 0x1F;
  const bool is_connected = unit_register(number, kReceivers + 4);
  const auto [channels, bits, _] = serial_format(unit_register(number, kReceivers + 8));
  for (u32 i = 0; i < channels && unit.received.size() < kFifoDepth; ++i) {
    const u32 sample = is_connected ? input(number, unit.received_samples++) : 0;
    unit.received.push_back(sample << (32 - bits) >> shift);
  }
}

void SerialPorts::PortRegisters::write(u64 offset, int width, u64 value) {
  all.transfer_until_now();
  const bool has_reset = offset % 0x100 == 0 && offset < kPins;
  set(offset, has_reset ? value & ~u64{kResetBit} : value, width);
  all.update_frame_rates();
}

void SerialPorts::PortRegisters::power_off() {
  all.transfer_until_now();
  clear();
  all.update_frame_rates();
}

void SerialPorts::update_frame_rates() {
  for (u32 port = 0; port < frames_.size(); ++port)
    if (const u64 rate = frame_rate(port); rate != frames_[port].rate)
      frames_[port] = {.rate = rate, .started = chip_.now()};
  if (changed) changed();
}

u64 SerialPorts::FifoRegisters::read(u64 offset, int width) {
  all.transfer_until_now();
  Unit& unit = all.units_[offset / kRegisterStride];
  switch (offset % kRegisterStride) {
    case kConfiguration: return get(offset, width) | kFifoDepth << 24;
    case kFillLevels: return unit.to_send.size() | unit.received.size() << 16;
    case kReceiveData: {
      if (unit.received.empty()) return 0;
      const u32 word = unit.received.front();
      unit.received.pop_front();
      return word;
    }
    default: return get(offset, width);
  }
}

void SerialPorts::FifoRegisters::write(u64 offset, int width, u64 value) {
  all.transfer_until_now();
  Unit& unit = all.units_[offset / kRegisterStride];
  switch (offset % kRegisterStride) {
    case kResetControl:
      if (value & 1) unit.to_send.clear();
      if (value & 2) unit.received.clear();
      return;
    case kTransmitData:
      if (unit.to_send.size() < kFifoDepth) unit.to_send.push_back(static_cast<u32>(value));
      return;
    default: set(offset, value, width);
  }
}

}  // namespace soc
