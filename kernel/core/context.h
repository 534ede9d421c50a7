// Which context the core runs in, and what a thread's context consists of.
#pragma once
#include "kernel/protocol/register_frame.h"

// The registers of a thread that does not run. All of them if it was interrupted; if it gave way, only those that a
// call preserves.
struct alignas(u64) ThreadFrame : _ksq_thread_context {};
static_assert(sizeof(ThreadFrame) == 832);  // as kernel/exceptions/vectors.S has it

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

// Where the registers of the calling thread go when it is interrupted.
inline void _ksq_arch_set_context(ThreadFrame* context) { KSQ_WRITE_REGISTER(tpidrro_el0, context); }

// The calling thread gives way to another one, with interrupts masked. When it gets the core back, it goes on behind the
// call, with these masks.
extern "C" void _ksq_arch_give_way(ThreadFrame* next, u64 masks);

extern "C" void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument);
#else
bool KSQ_arch_in_thread_context();
void _ksq_arch_set_context(ThreadFrame* context);
void _ksq_arch_give_way(ThreadFrame* next, u64 masks);
inline void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument) { function(argument); }
#endif

// Does it as an interrupt handler, because the stack of a thread may be small.
template <typename Action>
void run_as_handler(Action action) {
  _ksq_arch_call_on_handler_stack([](void* self) { (*static_cast<Action*>(self))(); }, &action);
}
