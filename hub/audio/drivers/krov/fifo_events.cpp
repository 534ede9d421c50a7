#include "hub/audio/drivers/krov/fifo_events.h"

#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/interrupt_line.h"
#include "hub/audio/drivers/krov/registers.h"
#include "hub/framework/time.h"

namespace krov {
namespace {
constinit List<FifoEvents, FifoEvents> listening;

// A handler may remove its FIFO from the list; the FIFO's link to the next entry stays valid.
void handle_fifo_interrupts() {
  for (FifoEvents* one = listening.first_or_null(); one; one = listening.after(one)) one->handle_interrupt();
}
constinit InterruptLine line(krov_line, handle_fifo_interrupts);
}  // namespace

void start_fifo_events(RunLoop& run_loop) { line.start(run_loop); }

IoStatus FifoEvents::enable_events(bool on, u32 events) {
  if (on != is_listening_) {
    if (const IoStatus status = line.enable(on); status != IoStatus::ok) return status;
    if (on)
      listening.append(this);
    else
      listening.remove(this);
    is_listening_ = on;
  }
  maskInterrupt(events, !on);
  return IoStatus::ok;
}

void FifoEvents::discard_old_events(bool on) {
  if (!on) return clearInterrupt(all_events);
  occurred_ = 0;
  guard_.restart(HMX_get_time());
}

u32 FifoEvents::consume(u32 events) {
  const LockGuard guard(audio_drivers_lock);
  const u32 before = occurred_ & events, now = read_events() & events;
  if (now) clearInterrupt(now);
  occurred_ &= ~events;
  return before | now;
}

u32 FifoEvents::register_bits_of(u32 events) const {
  return (events & underflow ? 1u << registers_.underflow_bit : 0u) |
         (events & overflow ? 1u << registers_.overflow_bit : 0u);
}
u32 FifoEvents::read_events() const {
  const u32 status = kWrapperRegisters.readReg(registers_.status);
  return (status & register_bits_of(underflow) ? underflow : 0u) |
         (status & register_bits_of(overflow) ? overflow : 0u);
}

void FifoEvents::maskInterrupt(u32 events, bool masked) const {
  kWrapperRegisters.changeRegBits(registers_.interrupts, register_bits_of(events),
                                  masked ? 0 : register_bits_of(events));
}

// Clears events by writing a 1 to their bits. The register also contains events of other FIFOs, which must stay.
void FifoEvents::clearInterrupt(u32 events) const {
  kWrapperRegisters.writeReg(registers_.status, register_bits_of(events));
}

// Handles the FIFO's events. An event that occurs too often stays masked until the FIFO is enabled again; the data
// transfer continues.
void FifoEvents::handle_interrupt() {
  const u32 events = read_events();
  if (!events) return;
  clearInterrupt(events);
  occurred_ |= events;
  on_interrupt_events(events);
  if (const u32 storming = guard_.count(events, HMX_get_time())) maskInterrupt(storming, true);
}
}  // namespace krov
