// The thread "power" performs all power transitions, and idles the core when no other thread can run.
#pragma once
#include "kernel/status.h"

// Start the thread. The image starts with one power hold, so that it does not idle. KSQ_power_enable also releases this
// hold; an image that calls _ksq_power_start instead must release it later.
KSQ_status KSQ_power_enable();
KSQ_status _ksq_power_start(u64 stack_size);

// Naps until there is work, then performs the most urgent task.
void _ksq_power_thread(void*);
void _ksq_power_do_next();

// These functions return when the core has woken up again. Before the core sleeps, they mask interrupts and then check
// once more whether there is work, so that none can arrive unnoticed.
void _ksq_power_sleep(u32 state);
bool _ksq_power_idle(u32 state);  // false: there was other work to do
// Naps until there is work or a callback must be notified. The code path is short, since there are hundreds of naps per
// second.
void _ksq_power_nap();
