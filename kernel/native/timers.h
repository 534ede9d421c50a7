// Timer calls in unit tests: the clock stands still until the test lets one expire.
#pragma once
#include "common/types.h"

bool native_has_timer_call();
u64 native_next_timer_call();    // its deadline in ticks; all ones: there is none
void native_expire_next_call();  // moves the clock to its deadline and runs it
