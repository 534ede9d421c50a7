// Where the stand-ins for chip and threads meet the others, so that a test links only those that it uses.
#pragma once
#include "common/types.h"

// Set while there is a chip (chip.h).
extern void (*native_pass_time)(u64 ticks);  // for a register access or a delay
extern void (*native_when_unmasked)();       // interrupts that were pending strike
extern bool (*native_await_interrupt)();     // while nobody can run; false: none will come

// Set while there are threads (processor.h).
extern void (*native_after_handler)();  // in the interrupted thread, with interrupts masked
