// What the host hears when the image has crashed, besides the crash log.
#pragma once
#include "kernel/protocol/register_frame.h"
#include "kernel/status.h"
#include "neural/framework/objects/object.h"

extern Outputter excPrintRtn;  // works without threads; null: nobody is told

// Call sites from the innermost outwards, of these registers or, without them, of the caller. KSQ_ST_TOO_SMALL: there
// are more.
KSQ_status backtrace(const _ksq_thread_context* frame, u64* addresses, u32 capacity, u32* count);
