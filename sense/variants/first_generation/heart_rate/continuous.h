// The values of the Variance Arbiter that the host can access besides its results.
#pragma once
#include "common/types.h"

extern u64 arbiter_last_time;
void arbiter_reset_tracker();
