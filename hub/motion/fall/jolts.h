// What the changes from sample to sample say about a movement: one hard jolt, or many even ones.
#pragma once
#include <span>

#include "hub/motion/maths/vector.h"

inline float step_between(Vector3 a, Vector3 b) { return sumAbs(b - a); }

// 0 to 1: a single jolt, or all alike. The harmonic mean of blocks of five, without those where nothing happens.
float evenness_of(std::span<const float> steps);
// How little is left of them when they are moved by up to 14 samples: below 0.15 they don't come again.
float rhythm_of(std::span<const float> steps);
// How far those that count are from their middle, in samples squared.
float spread_of(std::span<const float> steps);
