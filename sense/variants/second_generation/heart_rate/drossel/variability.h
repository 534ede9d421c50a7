// The variation of the intervals between beats, in milliseconds, without missed and falsely detected beats.
#pragma once
#include "sense/variants/second_generation/heart_rate/drossel/beat_quality.h"

float beat_variability(const BeatIntervals& sorted);  // 0: too few intervals
