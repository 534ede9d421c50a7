// The power thread's timers.
#pragma once
#include "gpu/threads/event_timer.h"

extern EventTimer kpqPeriodTimer;  // a control period ends
extern EventTimer kpqSwitchTimer;  // within one: the upper of two performance states begins
extern EventTimer kpqOffTimer;     // the part without the GPU ends
extern EventTimer kpqIdleTimer;    // the coprocessor may sleep
