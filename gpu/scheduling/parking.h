// Parks the data masters before the GPU is switched off: no new work begins, and running work is stopped and continues
// when the GPU is on again. While vertex work waits for memory, pixel and compute work are not parked, since pixel work
// frees memory.
#pragma once
#include "common/types.h"

// Parks a single data master or lets it run again, and reports that to the host.
void set_parked(u32 data_master, bool is_parked);

void kpqParkDataMasters();
// Parks the data masters for pixel and compute work. If vertex work waits for memory, lets them run again instead, and
// also other vertex work while no pixel work runs. Call repeatedly until are_all_data_masters_parked() returns true.
void park_other_data_masters();
bool are_all_data_masters_parked();  // returns whether all data masters are parked and no work is running
