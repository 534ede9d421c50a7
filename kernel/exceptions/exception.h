// Handles exceptions, interrupts and thread switches.
#pragma once
#include <span>

#include "kernel/core/context.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/status.h"

// Result of an exception handler. These handlers are called before an exception stops the image.
enum KSQ_exception_result : u32 {
  KSQ_EXCEPTION_RETRY = 0x10001,
  KSQ_EXCEPTION_SKIP = 0x10003,  // continue after the faulting instruction
  KSQ_EXCEPTION_SKIP_2 = 0x10004,
  KSQ_EXCEPTION_NOT_MINE = 0x80010001,  // call the next handler
};
using KSQ_exception_handler = u32 (*)(_ksq_thread_context* frame, u32 type);
enum KSQ_exception_scope : u32 {
  KSQ_ABORTS,  // data aborts and asynchronous aborts
  KSQ_ALL_EXCEPTIONS,
};
KSQ_status _ksq_exception_append_handler(KSQ_exception_handler handler,
                                         KSQ_exception_scope scope = KSQ_ABORTS);

// Called by the exception vectors.
extern "C" {
extern const char _ksq_arch_vectors[];
extern u64 __ksq_arch_interrupted_pc;  // where the last interrupt occurred
void _ksq_arch_fast_interrupt();
// Return the saved context of the thread that continues instead of the current one, or null.
ThreadFrame* _ksq_arch_interrupt();
ThreadFrame* _ksq_arch_svc_handler();
ThreadFrame* _ksq_arch_exception(_ksq_thread_context* frame, u32 exception_class);
}

// Functions for the saved registers of threads and exceptions. Both have the same format.
inline bool _ksq_arch_is_register_frame_in_thread_context(const _ksq_thread_context* frame) {
  return (frame->status & 1) == 0;
}
inline _ksq_thread_context* _ksq_arch_get_register_frame_from_thread_context(_ksq_thread_context* context) {
  return context;
}
inline _ksq_thread_context* _ksq_arch_get_register_frame_from_exception_frame(_ksq_thread_context* frame) {
  return frame;
}
