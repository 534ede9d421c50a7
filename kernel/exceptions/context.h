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
#else
bool KSQ_arch_in_thread_context();
#endif
