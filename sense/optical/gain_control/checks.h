// Whether the light of a measurement is worth something: against what a photodiode should see, and against noise. Each
// check tells how well it went; 1 or more passes.
#pragma once
#include "sense/optical/gain_control/channel.h"

u32 agc_pd_check(const AgcChannel& channel, u32 sub, float* ratio, float light);
u32 te_quolla_get_pd_sum_bf(const AgcChannel& channel, u32 sub, u32 rate_class, u32 gain_code, float* ratio,
                            float light, float dark);
// Noise says nothing about one of them.
bool agc_channels_saturated(const AgcChannel& channel, u32 rate_class);
u32 agc_noise_test(const AgcChannel& channel, u32 sub, u32 rate_class, float* ratio, float light, float dark);
