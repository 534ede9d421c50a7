// A clock that the kelsund chip provides to synchronise other measurements with its own.
#pragma once
#include "sense/platform/comm_status.h"

void kls_clock_init();
CommStatus kls_clock_set_period(u32 period);  // fails on boards without such a clock
void kls_clock_enable(u32 on);
constexpr u16 kDefaultSyncPeriod = 242;
