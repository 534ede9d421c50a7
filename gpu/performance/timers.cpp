#include "gpu/performance/timers.h"

#include "gpu/threads/events.h"

EventTimer kpqPeriodTimer(kpqPower, 1 << kControlPeriodTimerExpired);
EventTimer kpqSwitchTimer(kpqPower, 1 << kStateChangeTimerExpired);
EventTimer kpqOffTimer(kpqPower, 1 << kPowerOffTimerExpired);
EventTimer kpqIdleTimer(kpqPower, 1 << kIdleTimerExpired);
