// Masks interrupts on this core.
#pragma once
#include "kernel/core/context.h"
#include "kernel/core/trace_points.h"

#ifdef __aarch64__
// Bits of the interrupt masks and of the register of pending interrupts.
constexpr u64 kIrqBit = 0x80;
constexpr u64 kFiqBit = 0x40;

inline bool KSQ_are_interrupts_enabled() { return !(KSQ_READ_REGISTER(daif) & kIrqBit); }
inline bool _ksq_is_irq_pending() { return KSQ_READ_REGISTER(isr_el1) & kIrqBit; }
inline void _ksq_mask_irq() { asm volatile("msr daifset, #2" ::: "memory"); }
inline void _ksq_unmask_irq() { asm volatile("msr daifclr, #2" ::: "memory"); }
// Masks all exceptions that can wake threads, including asynchronous aborts.
inline void _ksq_mask_events() { asm volatile("msr daifset, #6" ::: "memory"); }
// Lets pending interrupts be handled here. Without the barrier, the core could mask them again before it has taken any.
inline void _ksq_take_events() { asm volatile("msr daifclr, #6\n isb\n msr daifset, #6" ::: "memory"); }
inline u64 _ksq_get_masks() { return KSQ_READ_REGISTER(daif); }
inline bool _ksq_masks_irq(u64 masks) { return masks & kIrqBit; }
inline void _ksq_restore_masks(u64 masks) { KSQ_WRITE_REGISTER(daif, masks); }

inline void _ksq_mask_all() { asm volatile("msr daifset, #7" ::: "memory"); }

// Ends a section in which the calling thread has masked interrupts. A pending interrupt is handled as if it had
// occurred here, but this call saves fewer registers than the entry of a real exception.
extern "C" void _ksq_arch_take_interrupt(u64 masks);

// Returns whether fast interrupts were enabled before.
inline bool KSQ_enable_fiq(bool on) {
  const bool was_enabled = !(_ksq_get_masks() & kFiqBit);
  if (on)
    asm volatile("msr daifclr, #1" ::: "memory");
  else
    asm volatile("msr daifset, #1" ::: "memory");
  return was_enabled;
}
#else
bool KSQ_are_interrupts_enabled();
bool _ksq_is_irq_pending();
void _ksq_mask_irq();
void _ksq_unmask_irq();
inline void _ksq_mask_events() { _ksq_mask_irq(); }
inline void _ksq_take_events() {
  _ksq_unmask_irq();
  _ksq_mask_irq();
}
inline u64 _ksq_get_masks() { return KSQ_are_interrupts_enabled(); }
inline bool _ksq_masks_irq(u64 were_enabled) { return !were_enabled; }
inline void _ksq_restore_masks(u64 were_enabled) {
  if (were_enabled)
    _ksq_unmask_irq();
  else
    _ksq_mask_irq();
}
inline void _ksq_mask_all() { _ksq_mask_irq(); }
inline void _ksq_arch_take_interrupt(u64 masks) { _ksq_restore_masks(masks); }
bool KSQ_enable_fiq(bool on);
#endif

// Masks IRQ. The returned token contains the previous state and must be passed to KSQ_restore_interrupts.
inline u32 KSQ_disable_interrupts() {
  const u32 token = KSQ_are_interrupts_enabled();
  _ksq_mask_irq();
  if (_ksq_pulvo_times_interrupts) [[unlikely]]
    _ksq_pulvo_interrupt_timing_start(token);
  return token;
}
inline void KSQ_restore_interrupts(u32 token) {
  if (_ksq_pulvo_times_interrupts) [[unlikely]]
    _ksq_pulvo_interrupt_timing_stop(token);
  if (token) _ksq_unmask_irq();
}
inline u32 KSQ_disable_all_interrupts() { return KSQ_disable_interrupts(); }
inline void KSQ_restore_all_interrupts(u32 token) { KSQ_restore_interrupts(token); }
inline void KSQ_enable_all_interrupts() { _ksq_unmask_irq(); }

// Masks IRQ in its scope. There, a thread must neither block nor wake a thread of higher priority: this stops the image
// with the message "ThIntr".
class InterruptGuard {
 public:
  InterruptGuard() : token_(KSQ_disable_interrupts()) {}
  ~InterruptGuard() { KSQ_restore_interrupts(token_); }
  InterruptGuard(const InterruptGuard&) = delete;

 private:
  // Mutable, since the compiler would keep the token of a constant object in memory instead of a register.
  mutable u32 token_;
};

// Masks interrupts during a few dozen instructions. Unlike InterruptGuard, it does not measure how long interrupts are
// masked.
class UnmeasuredInterruptGuard {
 public:
  UnmeasuredInterruptGuard() { _ksq_mask_events(); }
  ~UnmeasuredInterruptGuard() { _ksq_restore_masks(masks_); }
  UnmeasuredInterruptGuard(const UnmeasuredInterruptGuard&) = delete;

  bool were_masked() const { return _ksq_masks_irq(masks_); }

 private:
  mutable u64 masks_ = _ksq_get_masks();  // mutable, so that the compiler keeps it in a register
};
