// Waits for interrupts, and keeps the core's state during a power-down.
#pragma once
#include "common/fields.h"
#include "kernel/core/context.h"

extern "C" {
// Both functions return whether the core has lost its state during the wait. The state is then restored, but the caller
// of the second function must also call _ksq_arch_configure_cpu().
bool _ksq_arch_wait_for_interrupt();
bool _ksq_arch_wait_for_interrupt_retention();

[[gnu::returns_twice]] u32 _ksq_arch_hibernate();  // returns 1 after saving the state, 0 after the power-down
[[noreturn]] void _ksq_arch_power_down();
[[noreturn]] void _ksq_arch_dead_loop();
}

// The start-up code reads here whether and where a restarted core continues.
extern "C" {
extern u64 _arm_resume_flag, _arm_resume_address;
extern u64 _arm_hibernate_count, _arm_resume_count;
// Number of times that the core has lost its registers, in a power-down or in a wait.
extern u64 _arm_restart_count;
}

// Returns whether the core usually keeps its state while it waits. If it loses the state after all,
// _ksq_arch_wait_for_interrupt restores it. Other cores can lose it in every wait, so their state must be saved
// with _ksq_arch_hibernate before.
#ifdef __aarch64__
inline bool _ksq_arch_has_retention() {
  union AuxiliaryIdentification {
    u64 word;
    Field64<2, 3> retention;
  } identification;
  // Not volatile: the register never changes, so the compiler may read it once for several calls.
  asm("mrs %0, aidr_el1" : "=r"(identification.word));
  return identification.retention;
}
#else
bool _ksq_arch_has_retention();
#endif

// Waits for an interrupt. The default executes a barrier and the wait instruction; the platform can replace it.
extern void (*_ksq_platform_wait_for_interrupt)();

extern u32 _ksq_wait_entries;     // number of entries into the retention wait
extern u32 _ksq_wait_lost_state;  // number of retention waits in which the core has lost its state
