// Parks the data masters before the GPU is switched off: no new work begins, and running work is stopped and continues
// when the GPU is on again. While vertex work waits for memory, the other data masters cannot be parked, since it
// depends on them.
#pragma once
#include "common/types.h"

// Parks or releases a single data master, and reports that to the host.
void set_parked(u32 data_master, bool is_parked);

void kpqParkDataMasters();
// Parks the other data masters if vertex work does not depend on them; otherwise, releases them. Call repeatedly until
// are_all_parked() returns true.
void park_others();
bool are_all_parked();  // returns whether all data masters are parked and no work is running
