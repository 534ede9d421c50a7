// Random numbers of three kinds: unpredictable ones, repeatable ones, and repeatable noise for simulated sensors.
#pragma once
#include "common/types.h"

u64 HMX_random_bytes(u32 count);    // 1 to 8, in the low bytes; for one thread
u32 HMX_random_uniform(u32 bound);  // below the bound; 0: any

void HMX_lcg_seed(u32 seed);
u32 HMX_lcg_next();
float HMX_random_gaussian(float mean, float sigma);
