// How much the time from beat to beat varies, in milliseconds, without the beats that were missed or imagined.
#pragma once
#include "sense/variants/second_generation/heart_rate/drossel/beat_quality.h"

float beat_variability(const BeatIntervals& sorted);  // 0: there are too few
