// Waiting for interrupts, and keeping the core's state over a power-down.
#pragma once
#include "common/types.h"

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
}

extern void (*_ksq_platform_wait_for_interrupt)();  // the platform's hook: barrier and wait unless replaced
bool _ksq_arch_has_retention();                     // the core keeps its state while it waits

extern u32 _ksq_wait_entries;     // entries into the retention wait
extern u32 _ksq_wait_lost_state;  // wakes from it that had lost the core's state
