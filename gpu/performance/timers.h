// The power thread's timers.
#pragma once
#include "gpu/threads/event_timer.h"

extern EventTimer kpqPeriodTimer;  // expires when the control period ends
// Some control periods begin with a lower performance state and end with a higher one. Expires when the GPU has to
// change to the higher one.
extern EventTimer kpqSwitchTimer;
// Some control periods begin with the GPU switched off, to save power. Expires when it has to be switched on.
extern EventTimer kpqOffTimer;
extern EventTimer kpqIdleTimer;  // expires when the coprocessor may sleep
