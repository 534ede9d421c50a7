// Waiting for interrupts, and keeping the core's state over a power-down.
#pragma once
#include "common/fields.h"
#include "kernel/core/context.h"

extern "C" {
bool _ksq_arch_wait_for_interrupt();               // whether the core lost its state
bool _ksq_arch_wait_for_interrupt_retention();     // the same
[[gnu::returns_twice]] u32 _ksq_arch_hibernate();  // 1: state saved; 0: back from the power-down
[[noreturn]] void _ksq_arch_power_down();
[[noreturn]] void _ksq_arch_dead_loop();
}

// What the start-up code finds when the core starts again: KSQ_RESUME_READY and others, and where to go on.
extern "C" {
extern u64 _arm_resume_flag, _arm_resume_address;
extern u64 _arm_hibernate_count, _arm_resume_count;
extern u64 _arm_restart_count;  // how often the core has lost its registers, in a power-down or a wait
}

// Whether the core keeps its state while it waits.
#ifdef __aarch64__
inline bool _ksq_arch_has_retention() {
  union AuxiliaryIdentification {
    u64 word;
    Field64<2, 3> retention;
  } identification;
  asm("mrs %0, aidr_el1" : "=r"(identification.word));  // it never changes, so one look serves several askers
  return identification.retention;
}
#else
bool _ksq_arch_has_retention();
#endif

extern void (*_ksq_platform_wait_for_interrupt)();  // the platform's hook: barrier and wait unless replaced

extern u32 _ksq_wait_entries;     // entries into the retention wait
extern u32 _ksq_wait_lost_state;  // wakes from it that had lost the core's state
