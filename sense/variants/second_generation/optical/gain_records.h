// What gain control does, for whoever looks into it.
#pragma once
#include "sense/variants/second_generation/optical/gain_watch.h"

void record_gain_steps(u64 time);  // of the measurements that are not settled, with each frame
void record_gain_watch(const GainWatch& watch, const GainJudgement& judgement);
