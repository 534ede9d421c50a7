// Connects the replacements for unit tests: the simulated chip, the simulated threads and the others call each other
// through these hooks, so that a test only links those that it uses.
#pragma once
#include "common/types.h"

// These hooks are set while there is a simulated chip (chip.h).
extern void (*native_pass_time)(u64 ticks);  // called for each register access and each delay
extern void (*native_when_unmasked)();       // handles pending interrupts
// Called while no thread can run; returns false if no interrupt will occur.
extern bool (*native_await_interrupt)();

// This hook is set while there are simulated threads (processor.h).
extern void (*native_after_handler)();  // called in the interrupted thread with interrupts masked
