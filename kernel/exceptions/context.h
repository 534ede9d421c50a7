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
inline void _ksq_arch_switch_threads() {
  asm volatile("svc #0" ::
                   : "x0", "x1", "x2", "x3", "x4", "x5", "x6", "x7", "x8", "x9", "x10", "x11", "x12", "x13",
                     "x14", "x15", "x16", "x17", "x18", "v0", "v1", "v2", "v3", "v4", "v5", "v6", "v7", "v16",
                     "v17", "v18", "v19", "v20", "v21", "v22", "v23", "v24", "v25", "v26", "v27", "v28",
                     "v29", "v30", "v31", "cc", "memory");
}

// Where the registers of the calling thread go when it is interrupted.
inline void _ksq_arch_set_context(_ksq_thread_context* context) { KSQ_WRITE_REGISTER(tpidrro_el0, context); }

extern "C" void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument);
#else
bool KSQ_arch_in_thread_context();
void _ksq_arch_switch_threads();
void _ksq_arch_set_context(_ksq_thread_context* context);
inline void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument) { function(argument); }
#endif

// Does it as an interrupt handler, because the stack of a thread may be small.
template <typename Action>
void run_as_handler(Action action) {
  _ksq_arch_call_on_handler_stack([](void* self) { (*static_cast<Action*>(self))(); }, &action);
}
