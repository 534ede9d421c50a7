#include "hub/audio/drivers/krov/dma_port.h"

#include <utility>

#include "common/reader.h"
#include "hub/audio/drivers/krov/interrupt_line.h"
#include "hub/audio/drivers/windows.h"
#include "hub/framework/time.h"

namespace krov {
namespace {
using enum AudioWindow;
enum Register : u32 { kStatus = 0x238, kInterrupts = 0x26C, kControl = 0x348 };  // a word for each port

template <u32... index>
constexpr std::array<DmaPort, sizeof...(index)> make_ports(std::integer_sequence<u32, index...>) {
  return {DmaPort(index / 2, index % 2)...};
}
constinit std::array ports = make_ports(std::make_integer_sequence<u32, 2 * DmaPort::kPorts>());

void serve_ports() {
  for (DmaPort& port : ports)
    if (port.isEnabled()) port.handleInterrupt();
}
constinit InterruptLine line(krov_line, serve_ports);
}  // namespace

DmaPort& dma_port(u32 number, bool receives) { return ports[2 * number + receives]; }

IoStatus start_dma_ports(RunLoop& run_loop) {
  line.start(run_loop);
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
  constexpr u32 kEnabled = 1 << 6, kWords = kMostWords - 1;
  if (on != isEnabled())
    if (const IoStatus status = line.enable(on); status != IoStatus::ok) return status;
  const u32 shift = receives_ ? 0 : 16;
  clearInterrupt(all_events);
  maskInterrupt(underflow, !on);
  change_bits(krov_wrapper, kControl + 4 * number_, (kEnabled | kWords) << shift,
              on ? (kEnabled | (words_ - 1)) << shift : 0);
  has_run_dry_ = false;
  guard_.restart(HMX_get_time());
  return IoStatus::ok;
}

void DmaPort::flush() const {
  constexpr u32 kQueues = 0xF0'0A00, kMailboxes = 0xF0'1200;
  const u32 slot = 8 * (number_ + (receives_ ? kPorts : 0));
  read_word(krov_memory, kMailboxes + slot);
  change_bits(krov_memory, kQueues + slot, ~0u, 0);
}

u32 DmaPort::bits_of(u32 events) const {
  const u32 dry = receives_ ? 1 << 2 : 1 << 3, over = receives_ ? 1 << 0 : 1 << 5;
  return (events & underflow ? dry : 0u) | (events & overflow ? over : 0u);
}

u32 DmaPort::read_events() const {
  const u32 status = read_word(krov_wrapper, kStatus + 4 * number_);
  return (status & bits_of(underflow) ? 1u : 0u) | (status & bits_of(overflow) ? 2u : 0u);
}

void DmaPort::maskInterrupt(u32 events, bool masked) const {
  change_bits(krov_wrapper, kInterrupts + 4 * number_, bits_of(events), masked ? 0 : bits_of(events));
}

// Written ones clear, and the port's other direction has some of its own.
void DmaPort::clearInterrupt(u32 events) const {
  change_bits(krov_wrapper, kStatus + 4 * number_, ~0u, bits_of(events));
}

bool DmaPort::hasRunDry() {
  const bool is_dry = read_events() & underflow;
  if (is_dry) clearInterrupt(underflow);
  return std::exchange(has_run_dry_, false) || is_dry;
}

// What strikes too often stays masked until the port is enabled again. The samples flow on.
void DmaPort::handleInterrupt() {
  const u32 events = read_events();
  if (!events) return;
  clearInterrupt(events);
  has_run_dry_ |= (events & underflow) != 0;
  if (listener_.is_enabled && events & listener_.events) listener_.callback(events, listener_.context);
  if (const u32 storming = guard_.count(events, HMX_get_time())) maskInterrupt(storming, true);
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
