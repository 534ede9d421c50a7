// What drivers add to the crash log, and how a fault that they are told of leads to one.
#pragma once
#include "kernel/host/crashlog.h"

// A section of its own. There is room for four.
void HMX_crashlog(u32 tag, KSQ_crashlog_writer writer, void* context);

// For the fault callbacks of what a service is built on: the image must not go on. The context is in the log's message.
[[noreturn]] void HMX_crash_on_fault(void* context);
