// A clock that the kelsund chip lends to others, so that they measure in its time.
#pragma once
#include "common/types.h"

void kls_clock_init();
u32 kls_clock_set_period(u32 period);  // 1: there is no such clock
void kls_clock_enable(u32 on);
constexpr u16 kUsualSyncPeriod = 242;
