// What the host can read and change of the Variance Arbiter, besides its results.
#pragma once
#include "common/types.h"

extern u64 arbiter_last_time;
void arbiter_reset_tracker();
