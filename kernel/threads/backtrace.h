// The call chain of a thread.
#pragma once
#include "kernel/protocol/register_frame.h"
#include "kernel/status.h"

// Stores the call sites, innermost first, of the saved context `frame` or, if `frame` is null, of the caller. An entry
// of type CallChainError tells why the walk ended early.
KSQ_status _ksq_arch_backtrace(const _ksq_thread_context* frame, u64* output, u32 capacity, u32* count);
