#include "soc/dma.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

namespace soc {
namespace {
constexpr u64 kChannelRegistersSize = 0x80, kFirstChannelOffset = 0x80;
enum Register : u64 { kStatus = 0x08, kStart = 0x14, kEvents = 0x28, kAbort = 0x34 };
constexpr u32 kRunningStatus = 1 << 20, kDoneEvent = 1 << 7;
}  // namespace

struct [[gnu::packed]] DmaController::Descriptor {
  static constexpr u8 kCopy = 0x40;

  u64 source : 40, destination : 40;
  u32 length;
  u8 zero, kind;
};

void DmaController::set_power(bool on) {
  has_power_ = on;
  if (on) return;
  clear();
  for (Channel& channel : channels_) channel = {.run = channel.run + 1};
  update_interrupt_line();
}

void DmaController::check_power_on() const {
  if (!has_power_) throw std::runtime_error("the DMA controller is spoken to without power");
}

u64 DmaController::read(u64 offset, int width) {
  check_power_on();
  const u64 number = (offset - kFirstChannelOffset) / kChannelRegistersSize;
  if (offset < kFirstChannelOffset || number >= kChannelCount) return RegisterStorage::read(offset, width);
  const Channel& channel = channels_[number];
  switch (offset % kChannelRegistersSize) {
    case kStatus: return kRunningStatus * channel.is_running;
    case kEvents: return kDoneEvent * channel.is_done;
    default: return RegisterStorage::read(offset, width);
  }
}

void DmaController::write(u64 offset, int width, u64 value) {
  check_power_on();
  RegisterStorage::write(offset, width, value);
  const u64 number = (offset - kFirstChannelOffset) / kChannelRegistersSize;
  if (offset < kFirstChannelOffset || number >= kChannelCount) return;
  Channel& channel = channels_[number];
  switch (offset % kChannelRegistersSize) {
    case kStart:
      channel.next = value * sizeof(Descriptor);
      channel.is_running = true;
      ++channel.run;
      start_next_descriptor(channel);
      return;
    case kAbort:
      channel.is_running = false;
      ++channel.run;
      return;
    case kEvents:
      if (value & kDoneEvent) channel.is_done = false;
      update_interrupt_line();
      return;
    default: return;
  }
}

void DmaController::start_next_descriptor(Channel& channel) {
  if (is_stuck) return;
  const auto descriptor = chip_.load<Descriptor>(channel.next);
  const bool copies = descriptor.kind == Descriptor::kCopy;
  const Time duration = copies ? kSegmentTime + descriptor.length * kByteTime : 0;
  chip_.schedule_after(duration, [this, descriptor, &channel, run = channel.run] {
    if (channel.run == run) finish(channel, descriptor);
  });
}

void DmaController::finish(Channel& channel, const Descriptor& descriptor) {
  if (descriptor.kind != Descriptor::kCopy) {
    channel.is_running = false;
    channel.is_done = true;
    update_interrupt_line();
    return;
  }
  before_copy();
  std::vector<std::byte> bytes(descriptor.length);
  chip_.read_memory(descriptor.source, bytes);
  chip_.write_memory(descriptor.destination, bytes);
  channel.next += sizeof(Descriptor);
  start_next_descriptor(channel);
}

void DmaController::update_interrupt_line() {
  chip_.set_interrupt_line(line_, std::ranges::any_of(channels_, &Channel::is_done));
}

}  // namespace soc
