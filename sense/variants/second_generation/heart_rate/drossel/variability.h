// The variation of the intervals between beats, in milliseconds, without missed and falsely detected beats.
#pragma once
#include "sense/variants/second_generation/heart_rate/drossel/beat_quality.h"

float beat_variability(const BeatIntervals& sorted);  // returns 0 if there are too few intervals
