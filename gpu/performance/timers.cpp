#include "gpu/performance/timers.h"

#include "gpu/threads/events.h"

EventTimer kpqPeriodTimer(kpqPower, 1 << kSampleTimer);
EventTimer kpqSwitchTimer(kpqPower, 1 << kStateTimerExpired);
EventTimer kpqOffTimer(kpqPower, 1 << kSettleTimer);
EventTimer kpqIdleTimer(kpqPower, 1 << kIdleTimer);
