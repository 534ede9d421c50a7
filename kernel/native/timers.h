// Timer calls in unit tests: the clock stands still until the test lets one expire.
#pragma once

bool native_has_timer_call();
void native_expire_next_call();  // moves the clock to its deadline and runs it
