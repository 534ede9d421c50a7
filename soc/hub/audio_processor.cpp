#include "soc/hub/audio_processor.h"

#include <algorithm>
#include <cstring>

#include "chip/hub.h"

namespace soc {
namespace {
enum MemoryRegister : u64 { kCoresPresent = 0xF0'0008, kDetentPort = 0xF0'1000 + 8 * 96 };
enum WrapperRegister : u64 {
  kFirmwareInterruptEnables = 0xF4,  // bit n enables the interrupts of source n
  kStatus = 0x238 + 4 * 3,
  kDma = 0x348 + 4 * 3
};
struct EventRegisters {
  u64 status, interrupts, count;

  bool contains_status_register(u64 offset) const { return offset >= status && offset < status + 4 * count; }
};
constexpr EventRegisters kEventRegisters[] = {{0x238, 0x26C, 12}, {0x2A4, 0x2D4, 12}, {0x308, 0x328, 8}};
u64 status_register_address(AudioProcessor::Source source, u32 number) {
  return kEventRegisters[static_cast<u8>(source)].status + 4 * number;
}
constexpr u64 kClockRegister = 0x35004, kPowerDomains[] = {0x88090, 0x880A8}, kFifoPowerDomain = 0x880A0;
u32 no_self_clearing_bits(u64) { return 0; }
u32 fifo_reset_bits(u64 offset) { return offset % 0x4000 == 4 ? 3 : 0; }
u32 unit_reset_bits(u64 offset) { return offset % 0x100 == 0 && offset % 0x800 < 0x600 ? 2 : 0; }

constexpr u32 kUnderrunBit = 1 << 3, kDmaEnabledBit = 1 << 22;
}  // namespace

AudioProcessor::AudioProcessor(Chip& chip, Shim& shim, SerialPorts& serial_ports)
    : chip_(chip),
      shim_(shim),
      serial_ports_(serial_ports),
      memory_(*this, no_self_clearing_bits),
      wrapper_(*this, no_self_clearing_bits),
      fifos_(*this, fifo_reset_bits),
      serial_(*this, unit_reset_bits) {
  serial_ports.changed = [this] { update_output(); };
  const u64 power = kPowerDomains[0], clock = kClockRegister;
  chip.add_device(chip::kKrovMemoryAddress, chip::kKrovMemorySize, memory_, {power, clock});
  chip.add_device(chip::kKrovWrapperAddress, chip::kKrovWrapperSize, wrapper_, {power, clock});
  chip.add_device(chip::kKrovFifosAddress, chip::kKrovFifosSize, fifos_, {kFifoPowerDomain, clock});
  chip.add_device(chip::kKrovSerialAddress, chip::kKrovSerialRegistersSize, serial_, {power});
}

bool AudioProcessor::has_firmware() const { return wrapper_.get(kFirmwareInterruptEnables) == 7; }

bool AudioProcessor::is_playing() const {
  const auto power = [this](u64 offset) { return chip_.power_manager.get(offset); };
  for (const u64 domain : kPowerDomains)
    if (PowerManager::PowerState{static_cast<u32>(power(domain))}.actual != 15) return false;
  return power(kClockRegister) >> 31 & 1 && has_firmware() && memory_.get(kDetentPort) & 1 &&
         wrapper_.get(kDma) & kDmaEnabledBit && serial_ports_.is_connected_to_pins(0) &&
         serial_ports_.connected_processor_outputs(0);
}

void AudioProcessor::raise(Source source, u32 number, u32 events) {
  wrapper_.set(status_register_address(source, number), this->events(source, number) | events);
  update_interrupt_line();
}
u32 AudioProcessor::events(Source source, u32 number) const {
  return static_cast<u32>(wrapper_.get(status_register_address(source, number)));
}

void AudioProcessor::update_interrupt_line() {
  bool level = false;
  for (u64 source = 0; source < std::size(kEventRegisters); ++source) {
    if (!(wrapper_.get(kFirmwareInterruptEnables) >> source & 1)) continue;
    const auto& [status, interrupts, count] = kEventRegisters[source];
    for (u64 i = 0; i < count; ++i)
      level |= (wrapper_.get(status + 4 * i) & wrapper_.get(interrupts + 4 * i)) != 0;
  }
  chip_.set_interrupt_line(chip::kKrovInterrupt, level);
}

u64 AudioProcessor::read(Registers& from, u64 offset, int width) {
  constexpr u64 kFreeSpace = 0x101C, kChannel = 0x4000 * u64{chip::kHapticShimChannel};
  if (&from == &memory_ && offset == kCoresPresent) return has_cores;
  if (&from == &wrapper_ && offset == kStatus && is_open_ &&
      shim_.read(kChannel + kFreeSpace, 4) == chip::kHapticFifoSize)
    raise(Source::dma, 3, kUnderrunBit);
  return from.get(offset, width);
}

void AudioProcessor::write(Registers& to, u64 offset, int width, u64 value) {
  const bool is_status =
      &to == &wrapper_ && std::ranges::any_of(kEventRegisters, [&](const EventRegisters& it) {
        return it.contains_status_register(offset);
      });
  const bool is_stuck = (&to == &serial_ && has_stuck_units) || (&to == &fifos_ && has_stuck_fifos);
  const u64 clearing = is_stuck ? 0 : to.clearing(offset);
  to.set(offset, is_status ? to.get(offset) & ~value : value & ~clearing, width);
  if (&to == &wrapper_) update_interrupt_line();
  // The path on which the processor plays haptic samples is only open while many registers have the right values (see
  // is_playing()). The only one of them in the processor's memory is kDetentPort.
  if (&to != &memory_ || offset == kDetentPort) update_output();
}

void AudioProcessor::Registers::power_off() {
  clear();
  processor.update_interrupt_line();
  processor.update_output();
}

void AudioProcessor::output_frame(std::span<const u8> bytes, Time time) {
  std::memcpy(&played.emplace_back(), bytes.data(), sizeof(Frame));
  play(played.back(), time);
}

void AudioProcessor::update_output() {
  if (is_playing() == is_open_) return;
  is_open_ = !is_open_;
  shim_.transfer_until_now();
  if (is_open_)
    shim_.connect(Shim::transmit, chip::kHapticShimChannel, frames_);
  else
    shim_.disconnect(Shim::transmit, chip::kHapticShimChannel);
}

}  // namespace soc
