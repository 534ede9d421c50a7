// The power thread's timers.
#pragma once
#include "gpu/threads/event_timer.h"

extern EventTimer kpqPeriodTimer;  // expires when the control period ends
// Expires when the GPU has to change to the higher one of the period's two performance states.
extern EventTimer kpqSwitchTimer;
extern EventTimer kpqOffTimer;   // expires when the GPU has to be switched on again within the period
extern EventTimer kpqIdleTimer;  // expires when the coprocessor may sleep
