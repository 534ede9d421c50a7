#include "kernel/native/chip.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/devices/interrupt_lines.h"
#include "kernel/native/clock.h"
#include "kernel/native/hooks.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/stopped.h"
#include "kernel/native/timers.h"

namespace {
// Offsets of the interrupt controller's registers.
constexpr u64 kEventRegister = 0x81C, kMaskSetRegister = 0xA00, kMaskClearRegister = 0xA80;
constexpr u32 kMaxHandlerCalls = 10'000;  // limit for handlers that do not clear their interrupt

NativeChip* the_chip;

struct Handler {
  KSQ_interrupt_handler function = nullptr;
  void* argument = nullptr;
  bool enabled = false;
};
std::map<u32, Handler> handlers;

KSQ_status set_enabled(u32 line, bool on) {
  const bool was_enabled = std::exchange(handlers[line].enabled, on);
  if (the_chip)
    the_chip->interrupts.write((on ? kMaskClearRegister : kMaskSetRegister) + line % 1024 / 32 * 4, 4,
                               1u << line % 32);
  return static_cast<KSQ_status>(was_enabled);
}
}  // namespace

KSQ_status KSQ_interrupt_enable(u32 line) { return set_enabled(line, true); }
KSQ_status KSQ_interrupt_disable(u32 line) { return set_enabled(line, false); }
void KSQ_interrupt_attach(u32 line, KSQ_interrupt_handler handler, void* argument) {
  handlers[line].function = handler;
  handlers[line].argument = argument;
}
void _ksq_interrupt_detach(u32 line) { handlers.erase(line); }

NativeChip::NativeChip() {
  the_chip = this;
  handlers.clear();
  interrupts.irq = [this](bool level) { line_ = level; };
  native_pass_time = [](u64 ticks) { the_chip->run_until(native_ticks + ticks); };
  native_when_unmasked = [] { the_chip->handle_interrupts(); };
  native_await_interrupt = await_interrupt;
}

NativeChip::~NativeChip() {
  the_chip = nullptr;
  native_pass_time = nullptr;
  native_when_unmasked = nullptr;
  native_await_interrupt = nullptr;
}

soc::Time NativeChip::now() const { return native_ticks * 125 / 3; }
u64 NativeChip::ticks() const { return native_ticks; }
void NativeChip::schedule_after(soc::Time delay, std::function<void()> event) {
  events_.emplace(native_ticks + (delay * 3 + 124) / 125, std::move(event));
}

void NativeChip::read_memory(u64 address, std::span<std::byte> to) const {
  std::memcpy(to.data(), reinterpret_cast<const void*>(address), to.size());
}
void NativeChip::write_memory(u64 address, std::span<const std::byte> from) {
  std::memcpy(reinterpret_cast<void*>(address), from.data(), from.size());
}

void NativeChip::run_for(soc::Time duration) { run_until(native_ticks + (duration * 3 + 124) / 125); }

// Runs the models' events and interrupts in the order of their times.
void NativeChip::run_until(u64 end) {
  for (;;) {
    run_events();
    handle_interrupts();
    if (native_ticks >= end) return;
    // Other threads may have run in handle_interrupts() and advanced the time beyond the next step.
    native_ticks = std::max(native_ticks, std::min(end, next_event_time()));
  }
}

u64 NativeChip::next_event_time() const {
  const u64 event = events_.empty() ? ~u64{0} : events_.begin()->first, call = native_next_timer_deadline();
  return std::min(event, call > native_ticks ? call : ~u64{0});
}

void NativeChip::run_events() {
  while (!events_.empty() && events_.begin()->first <= native_ticks)
    events_.extract(events_.begin()).mapped()();
}

bool NativeChip::has_pending_interrupt() const {
  return line_ || native_next_timer_deadline() <= native_ticks;
}

void NativeChip::handle_interrupts() {
  for (u32 round = 0; native_thread_context && native_interrupts_enabled && has_pending_interrupt();
       ++round) {
    if (round == kMaxHandlerCalls) throw Stopped("an interrupt that its handler does not end");
    native_run_handler([this] { handle_next_interrupt(); });
  }
}

void NativeChip::handle_next_interrupt() {
  if (native_next_timer_deadline() <= native_ticks) native_expire_next_timer_call();
  const u32 line = static_cast<u32>(interrupts.read(kEventRegister, 4));  // reading also masks the line
  if (!line) return;
  const Handler handler = handlers[line];
  if (!handler.function) throw Stopped("an interrupt without a handler");
  handler.function(handler.argument);
  if (handlers[line].enabled) ignore(KSQ_interrupt_enable(line));
}

bool NativeChip::await_interrupt() {
  NativeChip& chip = *the_chip;
  while (!chip.has_pending_interrupt()) {
    const u64 next = chip.next_event_time();
    if (next == ~u64{0}) return false;
    native_ticks = std::max(native_ticks, next);
    chip.run_events();
  }
  native_run_handler([&chip] { chip.handle_next_interrupt(); });
  return true;
}
