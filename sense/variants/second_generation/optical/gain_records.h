// Records the steps of gain control for diagnosis.
#pragma once
#include "sense/variants/second_generation/optical/gain_watch.h"

void record_gain_steps(u64 time);  // call for each frame; records the measurements that are not settled
void record_gain_watch(const GainWatch& watch, const GainJudgement& judgement);
