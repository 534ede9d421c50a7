// Checks whether the light of a measurement is useful, by comparing it with the expected value and with noise. Each
// check divides the result of this comparison by its limit, stores the quotient in `ratio`, and returns whether it is
// at least 1.
#pragma once
#include "sense/optical/gain_control/channel.h"

u32 agc_pd_check(const AgcChannel& channel, u32 photodiode, float* ratio, float light);
u32 te_quolla_get_pd_sum_bf(const AgcChannel& channel, u32 photodiode, u32 rate_class, u32 gain_code,
                            float* ratio, float light, float dark);
// Returns whether all photodiodes are so bright that noise is irrelevant.
bool agc_channels_saturated(const AgcChannel& channel, u32 rate_class);
u32 agc_noise_test(const AgcChannel& channel, u32 photodiode, u32 rate_class, float* ratio, float light,
                   float dark);
