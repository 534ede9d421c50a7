// The power thread's timers.
#pragma once
#include "gpu/threads/event_timer.h"

extern EventTimer kpqPeriodTimer;  // the control period ends
extern EventTimer kpqSwitchTimer;  // the upper one of the period's two performance states begins
extern EventTimer kpqOffTimer;     // the part of the period in which the GPU is off ends
extern EventTimer kpqIdleTimer;    // the coprocessor may sleep
