// Before the GPU goes off, its data masters are parked: nothing new begins, and what runs is stopped and goes on when
// the GPU is back. Vertex work that waits for memory still needs the others.
#pragma once
#include "common/types.h"

void set_parked(u32 data_master, bool is_parked);  // one of them; the host hears of it

void kpqParkDataMasters();
void park_others();  // again and again until all are: parked as soon as vertex work can do without them, and not before
bool are_all_parked();  // and nothing runs any more
