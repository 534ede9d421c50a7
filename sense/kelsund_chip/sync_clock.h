// A clock that the kelsund chip lends to others, so that they measure in its time.
#pragma once
#include "sense/platform/comm_status.h"

void kls_clock_init();
CommStatus kls_clock_set_period(u32 period);  // some boards have no such clock
void kls_clock_enable(u32 on);
constexpr u16 kUsualSyncPeriod = 242;
