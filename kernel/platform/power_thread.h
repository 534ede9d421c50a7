// The thread "power", which carries out all changes of power states, and idles the core when no other thread can run.
#pragma once
#include "kernel/status.h"

// Starts the thread. An image starts with one power hold, which KSQ_power_enable releases. An image that must not idle yet
// calls _ksq_power_start instead, and releases the hold later.
KSQ_status KSQ_power_enable();
KSQ_status _ksq_power_start(u64 stack_size);

// The thread naps until there is something to do, and then does the most urgent thing.
void _ksq_power_thread(void*);
void _ksq_power_do_next();

// These return when the core is back. Interrupts are masked from the last look at what there is to do until then.
void _ksq_power_sleep(u32 state);
bool _ksq_power_idle(u32 state);  // false: there was something to do
// Naps until there is something to do or somebody has to notice. There are hundreds in a second, so their way is short.
void _ksq_power_nap();
