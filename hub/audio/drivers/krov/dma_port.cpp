#include "hub/audio/drivers/krov/dma_port.h"

#include <utility>

#include "hub/audio/drivers/krov/registers.h"

namespace krov {
namespace {
template <u32... number>
constexpr std::array<DmaPort, sizeof...(number)> make_ports(bool receives,
                                                            std::integer_sequence<u32, number...>) {
  return {DmaPort(number, receives)...};
}
constexpr auto kPortNumbers = std::make_integer_sequence<u32, DmaPort::kPortCount>();
}  // namespace

constinit std::array<DmaPort, DmaPort::kPortCount> dma_senders = make_ports(false, kPortNumbers),
                                                   dma_receivers = make_ports(true, kPortNumbers);

IoStatus DmaPort::perform_configure() {
  maskInterrupt(all_events, true);
  return IoStatus::ok;
}

IoStatus DmaPort::perform_enable(bool on) {
  constexpr u32 kControls = 0x348, kEnabled = 1 << 6, kWords = kMaxWords - 1;
  if (const IoStatus status = enable_events(on, underflow); status != IoStatus::ok) return status;
  const u32 control = kControls + 4 * number_, shift = receives_ ? 0 : 16;
  kWrapperRegisters.changeRegBits(control, kWords << shift, on ? (settings_ - 1) << shift : 0);
  kWrapperRegisters.changeRegBits(control, kEnabled << shift, on ? kEnabled << shift : 0);
  discard_old_events(on);
  return IoStatus::ok;
}

void DmaPort::flush() {
  constexpr u32 kQueues = 0xA00, kMailboxes = 0x1200;
  const LockGuard guard(audio_drivers_lock);
  const u32 slot = 8 * (number_ + (receives_ ? kPortCount : 0));
  kControlRegisters.readReg(kMailboxes + slot);
  kControlRegisters.writeReg(kQueues + slot, 0);
}

void DmaPort::on_interrupt_events(u32 events) {
  if (listener_.is_enabled && events & listener_.events) listener_.callback(events, listener_.context);
}

IoStatus DmaPort::registerCallback(u32 events, Callback callback, void* context) {
  const LockGuard guard(audio_drivers_lock);
  if (listener_.callback) return IoStatus::exclusive_access;
  listener_ = {.events = events, .callback = callback, .context = context};
  return IoStatus::ok;
}
IoStatus DmaPort::enable_callback(bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (!listener_.callback) return IoStatus::bad_argument;
  listener_.is_enabled = on;
  return IoStatus::ok;
}
}  // namespace krov
