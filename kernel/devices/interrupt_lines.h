// Interrupt lines, identified by the interrupt controller's specifiers.
#pragma once
#include "kernel/status.h"

using KSQ_interrupt_handler = void (*)(void* argument);
KSQ_status KSQ_interrupt_enable(u32 line);   // returns 1 instead of 0 if the line was enabled before
KSQ_status KSQ_interrupt_disable(u32 line);  // returns 1 instead of 0 if the line was enabled before
void KSQ_interrupt_attach(u32 line, KSQ_interrupt_handler handler, void* argument);
void _ksq_interrupt_detach(u32 line);
