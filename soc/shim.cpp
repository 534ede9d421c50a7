#include "soc/shim.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "common/fields.h"

namespace soc {
namespace {

constexpr u64 kChannelSize = 0x4000;
constexpr u64 kTransferRegisterOffsets[] = {0x800, 0}, kChannelRegisterOffsets[] = {0x1800, 0x1000},
              kDataRegisterOffsets[] = {0x3000, 0x2000};  // offsets for each direction
constexpr u64 kChannelRegistersSize = 0x20, kDataWindowSize = 0x10;
enum ChannelRegister : u64 {
  kAddressLow = 0x00,
  kAddressHigh = 0x04,
  kFifoAllocation = 0x08,
  kThreshold = 0x0C,
  kEnable = 0x10,
  kInterrupts = 0x14,
  kFifoLevel = 0x1C
};

union FifoAllocation {  // position in the shim's FIFO memory, in words
  u32 word = 0;
  Field32<0, 15> start;
  Field32<16, 31> size;
};

constexpr u64 kInterruptGroupSize = 0x100;
// Registers of an interrupt group. The register for receiving follows the one for transmitting.
enum InterruptGroupRegister : u64 {
  kMask = 0x08,  // returns the raw status when read
  kUnmask = 0x10,
  kServiceRequestStatus = 0x18,
  kUnavailableChannelsClear = 0x48,
  kUnavailableChannelsStatus = 0x58,
  kErrorClear = 0x80,
  kTimeoutClear = 0x88,
  kTimeoutStatus = 0x98,
};

Shim::Direction direction_of(u64 group_offset) { return group_offset & 4 ? Shim::receive : Shim::transmit; }

}  // namespace

void Shim::connect(Direction direction, u32 number, Peripheral& peripheral) {
  Channel& channel = channels_[direction][number];
  channel.peripheral = &peripheral;
  channel.started = chip_.now();
  channel.units = channel.missed = 0;
  update_service_interrupt();
}

void Shim::power_off() {
  transfer_until_now();
  for (auto& channels : channels_)
    for (Channel& channel : channels) channel = {.peripheral = channel.peripheral};
  mask_ = {~0u, ~0u};
  timeouts_ = unavailable_ = {};
  storage_ = {};
  update_interrupt_lines();
}

Shim::Transfer Shim::transfer(Direction direction, u32 number) const {
  const u32 word =
      static_cast<u32>(storage_.get(kChannelSize * number + kTransferRegisterOffsets[direction]));
  return {word & 3, word >> 4 & 3};
}

void Shim::raise_timeout_interrupt(Direction direction, u32 number) {
  timeouts_[direction] |= 1u << number;
  update_interrupt_lines();
}
void Shim::report_unavailable_channel(Direction direction, u32 number) {
  unavailable_[direction] |= 1u << number;
  update_interrupt_lines();
}

bool Shim::push_byte(u32 number, u8 byte) {
  Channel& channel = channels_[receive][number];
  if (!channel.enabled || channel.fifo.size() >= channel.size) return false;
  channel.fifo.push_back(byte);
  update_interrupt_lines();
  return true;
}

bool Shim::pop_byte(u32 number, u8& byte) {
  Channel& channel = channels_[transmit][number];
  if (!channel.enabled || channel.fifo.empty()) return false;
  byte = channel.fifo.front();
  channel.fifo.pop_front();
  update_interrupt_lines();
  return true;
}

Time Shim::transfer_time(const Channel& channel, u64 number) const {
  const u64 rate = channel.peripheral->rate;
  return channel.started + number / rate * kSecond + number % rate * kSecond / rate;
}

void Shim::transfer_fifo_entry(Channel& channel, Direction direction) {
  Peripheral& peripheral = *channel.peripheral;
  if (direction == transmit) {
    if (channel.fifo.size() < peripheral.unit) {
      channel.missed += !peripheral.transmitted.empty();
      return;
    }
    peripheral.gaps += std::exchange(channel.missed, 0);
    const auto end = channel.fifo.begin() + peripheral.unit;
    const std::vector<u8> unit(channel.fifo.begin(), end);
    channel.fifo.erase(channel.fifo.begin(), end);
    if (peripheral.on_transmit)
      peripheral.on_transmit(unit, transfer_time(channel, channel.units));
    else
      peripheral.transmitted.insert(peripheral.transmitted.end(), unit.begin(), unit.end());
    return;
  }
  std::vector<u8> unit(peripheral.unit);
  if (!peripheral.next_unit || !peripheral.next_unit(unit)) return;
  if (channel.fifo.size() + unit.size() > channel.size)
    peripheral.lost += unit.size();
  else
    channel.fifo.insert(channel.fifo.end(), unit.begin(), unit.end());
}

// Moves the data that the peripheral has transferred since the last call.
void Shim::transfer_due_data(Channel& channel, Direction direction) {
  if (!channel.peripheral || !channel.enabled || !channel.size) return;
  while (transfer_time(channel, channel.units + 1) <= chip_.now()) {
    ++channel.units;
    transfer_fifo_entry(channel, direction);
  }
}

void Shim::transfer_until_now() {
  for (const Direction direction : {receive, transmit})
    for (Channel& channel : channels_[direction]) transfer_due_data(channel, direction);
}

u32 Shim::level(const Channel& channel, Direction direction) const {
  const u32 waiting = static_cast<u32>(channel.fifo.size());
  return direction == receive ? waiting : channel.size - std::min(channel.size, waiting);
}

bool Shim::needs_service(Direction direction, u32 number) const {
  const Channel& channel = channels_[direction][number];
  return channel.interrupts && channel.size && !(mask_[direction] >> number & 1) &&
         level(channel, direction) >= channel.threshold;
}

u32 Shim::service_request_status(Direction direction) const {
  u32 status = 0;
  for (u32 number = 0; number < kChannelCount; ++number)
    status |= u32{needs_service(direction, number)} << number;
  return status;
}

void Shim::update_interrupt_lines() {
  chip_.set_interrupt_line(lines_.service,
                           service_request_status(receive) | service_request_status(transmit));
  chip_.set_interrupt_line(lines_.timeout, timeouts_[receive] | timeouts_[transmit]);
  chip_.set_interrupt_line(lines_.unavailable, unavailable_[receive] | unavailable_[transmit]);
}

// Updates the interrupt lines now, and again at the earliest time at which another FIFO can reach its threshold.
void Shim::update_service_interrupt() {
  transfer_until_now();
  update_interrupt_lines();
  Time next = 0;
  for (const Direction direction : {receive, transmit})
    for (u32 number = 0; number < kChannelCount; ++number) {
      const Channel& channel = channels_[direction][number];
      if (!channel.peripheral || !channel.enabled || !channel.size || !channel.interrupts ||
          needs_service(direction, number))
        continue;
      const u32 missing = channel.threshold - std::min(channel.threshold, level(channel, direction));
      const u64 units = std::max(1u, (missing + channel.peripheral->unit - 1) / channel.peripheral->unit);
      const Time then = transfer_time(channel, channel.units + units);
      next = next ? std::min(next, then) : then;
    }
  if (!next || (next_update_ > chip_.now() && next_update_ <= next)) return;
  next_update_ = next;
  chip_.schedule_after(next - chip_.now(), [this] { update_service_interrupt(); });
}

// Throws if a channel's FIFO overlaps with another one or exceeds the FIFO memory. Each direction has its own memory.
void Shim::check_fifo_memory(const Channel& channel, Direction direction) const {
  if (channel.start + channel.size > kFifoMemorySize)
    throw std::runtime_error("a FIFO outside the shim's memory");
  for (const Channel& other : channels_[direction])
    if (&other != &channel && channel.start < other.start + other.size &&
        other.start < channel.start + channel.size)
      throw std::runtime_error("two FIFOs in the same place");
}

u64 Shim::read_channel(Channel& channel, Direction direction, u64 offset) {
  transfer_due_data(channel, direction);
  switch (offset) {
    case kThreshold: return channel.threshold;
    case kEnable: return channel.enabled;
    case kInterrupts: return channel.interrupts;
    case kFifoLevel: return level(channel, direction);
    default: return 0;
  }
}

void Shim::write_channel(Channel& channel, Direction direction, u64 offset, u32 value) {
  transfer_due_data(channel, direction);
  if (offset <= kFifoAllocation && channel.enabled)
    throw std::runtime_error("a shim's channel is set up while it runs");
  switch (offset) {
    case kAddressLow: channel.address = channel.address >> 32 << 32 | value; break;
    case kAddressHigh: channel.address = u64{value} << 32 | static_cast<u32>(channel.address); break;
    case kFifoAllocation:
      channel.start = 4 * FifoAllocation{value}.start;
      channel.size = 4 * FifoAllocation{value}.size;
      check_fifo_memory(channel, direction);
      break;
    case kThreshold: channel.threshold = value; break;
    case kEnable:
      if (value && !channel.enabled) {
        channel.fifo.clear();
        channel.started = chip_.now();
        channel.units = 0;
      }
      channel.enabled = value & 1;
      if (!channel.enabled && clears_fifo_on_disable) channel.fifo.clear();
      break;
    case kInterrupts: channel.interrupts = value & 1; break;
    default: break;
  }
  update_service_interrupt();
}

Shim::RegisterLocation Shim::find(u64 offset) {
  const u64 number = offset / kChannelSize, inside = offset % kChannelSize;
  if (number < kChannelCount)
    for (const Direction direction : {receive, transmit}) {
      Channel* const channel = &channels_[direction][number];
      if (const u64 in_channel = inside - kChannelRegisterOffsets[direction];
          in_channel < kChannelRegistersSize)
        return {channel, direction, in_channel};
      if (inside - kDataRegisterOffsets[direction] < kDataWindowSize) return {channel, direction, kWindow};
    }
  return {};
}

u64 Shim::pop_value(std::deque<u8>& fifo, int width) {
  if (fifo.size() < static_cast<std::size_t>(width)) throw std::runtime_error("a shim's FIFO has run empty");
  u64 value = 0;
  for (int i = 0; i < width; ++i) {
    value |= u64{fifo.front()} << 8 * i;
    fifo.pop_front();
  }
  return value;
}

u64 Shim::read(u64 offset, int width) {
  if (const auto [channel, direction, in_channel] = find(offset); channel) {
    if (in_channel != kWindow) return read_channel(*channel, direction, in_channel);
    if (direction != receive) throw std::runtime_error("a transmitting FIFO is read");
    return pop_value(channel->fifo, width);
  }
  if (offset - group_ < kInterruptGroupSize) {
    const Direction direction = direction_of(offset);
    switch ((offset - group_) & ~u64{4}) {
      case kMask: return unavailable_[direction];
      case kServiceRequestStatus: update_service_interrupt(); return service_request_status(direction);
      case kUnavailableChannelsStatus: return unavailable_[direction];
      case kTimeoutStatus: return timeouts_[direction];
      default: break;
    }
  }
  return storage_.read(offset, width);
}

void Shim::write(u64 offset, int width, u64 value) {
  if (const auto [channel, direction, in_channel] = find(offset); channel) {
    if (in_channel != kWindow) {
      write_channel(*channel, direction, in_channel, static_cast<u32>(value));
      return;
    }
    if (direction != transmit) throw std::runtime_error("a receiving FIFO is written");
    if (channel->fifo.size() + width > channel->size) throw std::runtime_error("a shim's FIFO overflows");
    for (int i = 0; i < width; ++i) channel->fifo.push_back(static_cast<u8>(value >> 8 * i));
    if (on_written) on_written(static_cast<u32>(offset / kChannelSize));
    return;
  }
  if (offset - group_ < kInterruptGroupSize) {
    u32& mask = mask_[direction_of(offset)];
    switch ((offset - group_) & ~u64{4}) {
      case kMask:
        mask |= static_cast<u32>(value);
        update_service_interrupt();
        return;
      case kUnmask:
        mask &= ~static_cast<u32>(value);
        update_service_interrupt();
        return;
      case kUnavailableChannelsClear:
        unavailable_[direction_of(offset)] &= ~static_cast<u32>(value);
        update_interrupt_lines();
        return;
      case kErrorClear:
        timeouts_[direction_of(offset)] &= ~static_cast<u32>(value);
        unavailable_[direction_of(offset)] &= ~static_cast<u32>(value);
        update_interrupt_lines();
        return;
      case kTimeoutClear:
        timeouts_[direction_of(offset)] &= ~static_cast<u32>(value);
        update_interrupt_lines();
        return;
      default: break;
    }
  }
  storage_.write(offset, width, value);
}

}  // namespace soc
