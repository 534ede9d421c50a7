// Which context the core runs in.
#pragma once
#include "kernel/protocol/register_frame.h"

#ifdef __aarch64__
#define KSQ_READ_REGISTER(name)                    \
  ({                                               \
    u64 value_;                                    \
    asm volatile("mrs %0, " #name : "=r"(value_)); \
    value_;                                        \
  })
#define KSQ_WRITE_REGISTER(name, value) asm volatile("msr " #name ", %0" ::"r"(u64(value)) : "memory")

// Threads run on the thread stack pointer, handlers on the exception-level one.
inline bool KSQ_arch_in_thread_context() { return (KSQ_READ_REGISTER(spsel) & 1) == 0; }

// Lets the best thread run. It returns when the calling one is the best again.
inline void _ksq_arch_switch_threads() { asm volatile("svc #0" ::: "memory"); }

// Where the registers of the calling thread go when it is interrupted.
inline void _ksq_arch_set_context(_ksq_thread_context* context) { KSQ_WRITE_REGISTER(tpidrro_el0, context); }
#else
bool KSQ_arch_in_thread_context();
void _ksq_arch_switch_threads();
void _ksq_arch_set_context(_ksq_thread_context* context);
#endif
