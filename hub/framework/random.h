// Random numbers of three kinds: unpredictable numbers, repeatable numbers, and repeatable noise for simulated sensors.
#pragma once
#include "common/types.h"

// Returns `count` random bytes, 1 to 8, in the lowest bytes of the result. Must only be used on a single thread.
u64 HMX_random_bytes(u32 count);
u32 HMX_random_uniform(u32 bound);  // returns a number below `bound`; if `bound` is 0, any number

void HMX_lcg_seed(u32 seed);
u32 HMX_lcg_next();
float HMX_random_gaussian(float mean, float sigma);
