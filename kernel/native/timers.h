// Timer calls in unit tests. The clock only advances when the test lets a timer call expire.
#pragma once
#include "common/types.h"

bool native_is_timer_pending();
u64 native_next_timer_deadline();      // returns the deadline in ticks; all bits set: there is none
void native_expire_next_timer_call();  // advances the clock to the deadline and runs the call
