#include "neural/framework/host/channels.h"

#include <bit>

#include "neural/framework/objects/text.h"
#include "neural/framework/platform/devices.h"

namespace {
union InboundDoorbells {
  static constexpr u32 offset = 0;
  u32 word = 0;  // a written 1 acknowledges
};
union OutboundDoorbells {
  static constexpr u32 offset = 0x4000;
  u32 word = 0;
};
}  // namespace

Channel::Channel(ChannelRow* table, u32 index, Registers doorbells, CObject* parent)
    : CObject(Text<32>().add("%sChMan%02u", parent->name(), index), parent),
      doorbell_(index),
      doorbells_(doorbells),
      ring_(channel_entries(table, index), channel_direction(index), Ring::kFirmware) {}

bool Channel::has_room() {
  const InterruptsBrieflyOff alone;
  return ring_.has_room();
}

bool Channel::send(const Message& message) {
  {
    const InterruptsBrieflyOff alone;
    if (!ring_.send(message)) return false;
  }
  finish_register_accesses();  // the host finds the message when the bell rings
  write(doorbells_, OutboundDoorbells{1u << doorbell_});
  return true;
}

std::optional<Message> Channel::receive() {
  const InterruptsBrieflyOff alone;
  return ring_.receive();
}

void Channel::notify(KSQ_interrupt_handler listener, void* argument) {
  const InterruptsOff alone;
  listener_ = listener;
  listening_ = argument;
}

void Channel::notify(_ksq_semaphore* semaphore) {
  const KSQ_interrupt_handler signal = [](void* rung) {
    ignore(KSQ_semaphore_signal(static_cast<_ksq_semaphore*>(rung)));
  };
  notify(semaphore ? signal : nullptr, semaphore);
}

Registers Channels::map_doorbells() { return map_registers(neural_doorbell_registers); }

void Channels::take_doorbells() {
  KSQ_interrupt_attach(
      neural_doorbell_line, [](void* channels) { static_cast<Channels*>(channels)->ring(); }, this);
  ignore(KSQ_interrupt_enable(neural_doorbell_line));
}

void Channels::ring() {
  const auto rung = read<InboundDoorbells>(doorbells_);
  write(doorbells_, rung);
  for (u32 bells = rung.word; bells; bells &= bells - 1) {
    const u32 index = static_cast<u32>(std::countr_zero(bells));
    if (index >= kChannels) return;
    const Channel& channel = channels_[index];
    if (channel.listener_) channel.listener_(channel.listening_);
  }
}
