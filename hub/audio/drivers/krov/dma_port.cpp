#include "hub/audio/drivers/krov/dma_port.h"

#include <utility>

#include "common/reader.h"
#include "hub/audio/drivers/windows.h"

namespace krov {
namespace {
using enum AudioWindow;

template <u32... index>
constexpr std::array<DmaPort, sizeof...(index)> make_ports(std::integer_sequence<u32, index...>) {
  return {DmaPort(index / 2, index % 2)...};
}
constinit std::array ports = make_ports(std::make_integer_sequence<u32, 2 * DmaPort::kPorts>());
}  // namespace

DmaPort& dma_port(u32 number, bool receives) { return ports[2 * number + receives]; }

IoStatus start_dma_ports(RunLoop& run_loop) {
  start_fifo_events(run_loop);
  for (DmaPort& port : ports)
    if (const IoStatus status = port.init(); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

bool DmaPort::accepts(Bytes configuration) const {
  const u32 words = Reader(configuration).read<u32>();
  return words && words <= kMostWords;
}

IoStatus DmaPort::performConfigure() { return maskInterrupt(all_events, true), IoStatus::ok; }

IoStatus DmaPort::performEnable(bool on) {
  constexpr u32 kControl = 0x348, kEnabled = 1 << 6, kWords = kMostWords - 1;
  if (const IoStatus status = listen(on, underflow); status != IoStatus::ok) return status;
  const u32 shift = receives_ ? 0 : 16;
  change_bits(krov_wrapper, kControl + 4 * number_, (kEnabled | kWords) << shift,
              on ? (kEnabled | (words_ - 1)) << shift : 0);
  return IoStatus::ok;
}

void DmaPort::flush() const {
  constexpr u32 kQueues = 0xF0'0A00, kMailboxes = 0xF0'1200;
  const u32 slot = 8 * (number_ + (receives_ ? kPorts : 0));
  read_word(krov_memory, kMailboxes + slot);
  change_bits(krov_memory, kQueues + slot, ~0u, 0);
}

void DmaPort::didStrike(u32 events) {
  if (listener_.is_enabled && events & listener_.events) listener_.callback(events, listener_.context);
}

IoStatus DmaPort::registerCallback(u32 events, Callback callback, void* context) {
  if (listener_.callback) return IoStatus::exclusive;
  listener_ = {.events = events, .callback = callback, .context = context};
  return IoStatus::ok;
}
IoStatus DmaPort::enableCallback(bool on) {
  if (!listener_.callback) return IoStatus::bad_argument;
  listener_.is_enabled = on;
  return IoStatus::ok;
}
}  // namespace krov
