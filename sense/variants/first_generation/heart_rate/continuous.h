// What the host can read and change of the Variance Arbiter, the continuous heart-rate algorithm, besides its results.
#pragma once
#include "common/types.h"

extern u64 arbiter_last_time;
void reset_arbiter_variance_tracker();
