// The core's current context, and the saved context of a thread.
#pragma once
#include "kernel/protocol/register_frame.h"

// Registers of a thread that is not running. After an interrupt, the frame contains all registers; after a voluntary
// switch, only those that a call preserves.
struct alignas(u64) ThreadFrame : _ksq_thread_context {};
static_assert(sizeof(ThreadFrame) == 832);  // kernel/exceptions/vectors.S depends on this size

#ifdef __aarch64__
#define KSQ_READ_REGISTER(name)                    \
  ({                                               \
    u64 value_;                                    \
    asm volatile("mrs %0, " #name : "=r"(value_)); \
    value_;                                        \
  })
#define KSQ_WRITE_REGISTER(name, value) asm volatile("msr " #name ", %0" ::"r"(u64(value)) : "memory")

// Returns whether a thread is running instead of an interrupt handler. Threads use SP_EL0, and interrupt handlers use
// the exception level's own stack pointer.
inline bool KSQ_arch_in_thread_context() { return (KSQ_READ_REGISTER(spsel) & 1) == 0; }

// Sets where the registers of the calling thread are saved when it is interrupted.
inline void _ksq_arch_set_context(ThreadFrame* context) { KSQ_WRITE_REGISTER(tpidrro_el0, context); }

// Switches from the calling thread to another one. Interrupts must be masked. The call returns when the thread runs
// again, with the given masks.
extern "C" void _ksq_arch_switch_to(ThreadFrame* next, u64 masks);

extern "C" void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument);
#else
bool KSQ_arch_in_thread_context();
void _ksq_arch_set_context(ThreadFrame* context);
void _ksq_arch_switch_to(ThreadFrame* next, u64 masks);
inline void _ksq_arch_call_on_handler_stack(void (*function)(void*), void* argument) { function(argument); }
#endif

// Runs the action on the interrupt handlers' stack, since a thread's stack may be too small.
template <typename Action>
void run_on_handler_stack(Action action) {
  _ksq_arch_call_on_handler_stack([](void* self) { (*static_cast<Action*>(self))(); }, &action);
}
