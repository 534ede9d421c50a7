// Reports a crash to the host, in addition to the crash log.
#pragma once
#include "kernel/protocol/register_frame.h"
#include "kernel/status.h"
#include "neural/framework/objects/object.h"

extern PrintFunction excPrintRtn;  // must work without threads; null: no output

// Writes the call sites from the innermost outwards, starting from the given registers, or from the caller if `frame`
// is null. Returns KSQ_ST_TOO_SMALL if there are more.
KSQ_status backtrace(const _ksq_thread_context* frame, u64* addresses, u32 capacity, u32* count);
