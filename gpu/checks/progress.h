// A hang shows in registers of a data master that count with its work and stand still.
#pragma once
#include "common/types.h"

// Looks at all queues whose turn it is. What that finds stands in their GpuProgress, and the recovery thread is told.
void check_progress();

u64 last_activity();  // when any data master has last begun or ended something
