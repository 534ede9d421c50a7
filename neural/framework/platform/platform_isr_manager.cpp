#include "neural/framework/platform/platform_isr_manager.h"

#include <bit>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "neural/framework/platform/devices.h"

namespace {
constexpr u32 kNoLine = 0;

constexpr bool is_doorbell(u32 number) {
  return number - CPlatformISRManager::kFirstDoorbell < CPlatformISRManager::kDoorbellCount;
}

// Returns the interrupt controller's identifier of the line.
u32 interrupt_specifier(u32 number) {
  constexpr struct {
    u32 first, last, type;
  } kRanges[] = {{0, 104, 0x1'0000}, {106, 107, 0x7'0000}, {108, 110, 0x4'0000}};
  if (is_doorbell(number)) return neural_doorbell_line;
  for (const auto& range : kRanges)
    if (number >= range.first && number <= range.last) return range.type | number;
  return kNoLine;
}
}  // namespace

void irqc(void* line) { CISRManager::instance->ServiceRoutine(reinterpret_cast<u64>(line)); }

void CPlatformISRManager::Mask(u32 number) {
  const u32 line = interrupt_specifier(number);
  const InterruptGuard alone;
  if (is_doorbell(number)) {
    unmasked_doorbells_ &= ~(1u << (number - kFirstDoorbell));
    if (unmasked_doorbells_) return;
  }
  if (line != kNoLine) ignore(KSQ_interrupt_disable(line));
}

void CPlatformISRManager::Unmask(u32 number) {
  const u32 line = interrupt_specifier(number);
  if (line == kNoLine) return;
  const u64 argument = is_doorbell(number) ? neural_doorbell_line : number;
  KSQ_interrupt_attach(line, irqc, reinterpret_cast<void*>(argument));
  const InterruptGuard alone;
  if (is_doorbell(number)) unmasked_doorbells_ |= 1u << (number - kFirstDoorbell);
  ignore(KSQ_interrupt_enable(line));
}

void CPlatformISRManager::ServiceRoutine(u64 line) {
  if (line == neural_doorbell_line) return serve_doorbells();
  call_handlers(static_cast<u32>(line));
}

// Handlers acknowledge their doorbell. Doorbells without a handler are acknowledged here, since they would ring
// forever.
void CPlatformISRManager::serve_doorbells() {
  constexpr u32 kNumbers = 128;
  for (u32 pending = doorbells_.pending_doorbells(); pending; pending &= pending - 1) {
    const u32 doorbell = static_cast<u32>(std::countr_zero(pending)), number = kFirstDoorbell + doorbell;
    if (number >= kNumbers || !call_handlers(number)) doorbells_.Clear(doorbell);
  }
}
