// Sections that drivers add to the crash log, and the fault callback that stops the image.
#pragma once
#include "kernel/crash.h"

// Adds a section to the crash log, which has space for four.
void HMX_crashlog(u32 tag, KSQ_crashlog_writer writer, void* context);

// Fault callback for run loops and other objects of the services. Stops the image; the message contains `context`.
[[noreturn]] void HMX_crash_on_fault(void* context);
