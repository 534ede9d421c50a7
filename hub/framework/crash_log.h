// What drivers add to the crash log: what they know of their chips.
#pragma once
#include "kernel/host/crashlog.h"

// A section of its own. There is room for four.
void HMX_crashlog(u32 tag, KSQ_crashlog_writer writer, void* context);
