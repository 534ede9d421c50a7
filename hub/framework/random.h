// Random numbers of three kinds: unpredictable ones, repeatable ones, and repeatable noise for simulated sensors.
#pragma once
#include "common/types.h"

// `count` is 1 to 8; the bytes are the lowest ones of the result; only for one thread.
u64 HMX_random_bytes(u32 count);
u32 HMX_random_uniform(u32 bound);  // less than `bound`; 0: any value

void HMX_lcg_seed(u32 seed);
u32 HMX_lcg_next();
float HMX_random_gaussian(float mean, float sigma);
