#include "sense/platform/dock/dock_channel.h"

#include <algorithm>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "sense/platform/dock/dock_fifo.h"

KSQ_METHODS kDockChannelMethods[1] = {method<&DockChannel::control>};

namespace {
union DockChannelCounts {
  static constexpr u64 offset = 0x04;
  u32 word = 0;
  Field32<0, 3> instances;
  Field32<4, 7> channels;
};

// Enables the channels; their bits are at intervals of four.
using EnabledChannelsRegister = WordRegister<0x10>;

// Registers of an instance. Each channel has four bits for events, which wake the threads that wait for the FIFO, and
// two for notices, which call the function that KSQ_DOCK_NOTIFY has set.
using EventMaskRegister = WordRegister<0x8000>;
using EventsRegister = WordRegister<0x8004>;  // writing the bits back clears them
using NotificationMaskRegister = WordRegister<0x8008>;
using NotificationsRegister = WordRegister<0x800C>;
constexpr u64 instance_offset(u32 instance) { return 0x4000 * u64{instance}; }

template <typename Register>
void set_bits(Registers registers, u32 bits, bool on, u64 instance_offset = 0) {
  const UnmeasuredInterruptGuard off;
  modify<Register>(
      registers, [&](Register& to) { to.word = on ? to.word | bits : to.word & ~bits; }, instance_offset);
}
}  // namespace

KSQ_status DockChannel::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    case KSQ_DOCK_ENABLE_LANE: enable_channel(static_cast<u32>(argument), result); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kDockChannelMethods, selector, argument, result);
  }
}

KSQ_status DockChannel::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  if (instance_ == 0) return KSQ_ST_INVALID;
  const auto geometry = read<DockChannelCounts>(*this);
  if (!geometry.channels || !geometry.instances) return KSQ_ST_UNKNOWN_STATE;
  if (instance_ >= geometry.instances) return KSQ_ST_INVALID;
  if (channel_count_) return KSQ_ST_IN_USE;
  channel_count_ = std::min<u32>(geometry.channels, kMaxChannels);

  constexpr u32 kAll = ~0u;
  const Registers registers(*this);
  const u64 instance = instance_offset(instance_);
  write(registers, EventMaskRegister{0}, instance);
  write(registers, EventsRegister{kAll}, instance);
  write(registers, NotificationMaskRegister{0}, instance);
  write(registers, NotificationsRegister{kAll}, instance);
  KSQ_interrupt_attach(
      line_, [](void* block) { static_cast<DockChannel*>(block)->handle_interrupt(); }, this);
  ignore(KSQ_interrupt_enable(line_));
  return KSQ_ST_OK;
}

void DockChannel::enable_channel(u32 channel, bool on) {
  set_bits<EnabledChannelsRegister>(*this, 1u << 4 * channel, on);
}

KSQ_status DockChannel::attach(DockFifo* fifo, u32 channel) {
  if (!channel_count_) return KSQ_ST_NO_DEVICE;
  if (channel >= channel_count_) return KSQ_ST_INVALID;
  if (fifos_[channel]) return KSQ_ST_IN_USE;
  fifos_[channel] = fifo;
  return KSQ_ST_OK;
}

void DockChannel::enable_events(u32 channel, u32 events, bool on) {
  set_bits<EventMaskRegister>(*this, events << 4 * channel, on, instance_offset(instance_));
}
void DockChannel::enable_notification(u32 channel, bool on) {
  set_bits<NotificationMaskRegister>(*this, 1u << 2 * channel, on, instance_offset(instance_));
}

void DockChannel::handle_interrupt() {
  const Registers registers(*this);
  const u64 instance = instance_offset(instance_);
  const auto events = read<EventsRegister>(registers, instance);
  const auto notices = read<NotificationsRegister>(registers, instance);
  for (u32 channel = 0; channel < channel_count_; ++channel) {
    const u32 own_events = events.word >> 4 * channel & (kHasSpace | kHasData);
    const u32 own_notice = notices.word >> 2 * channel & 1;
    if (fifos_[channel]) fifos_[channel]->handle_events(own_events, own_notice);
  }
  write(registers, events, instance);
  write(registers, notices, instance);
}
