// Features of an impact: the changes between consecutive samples of the accelerometer distinguish a single hard jolt
// from many equal jolts.
#pragma once
#include <span>

#include "hub/motion/maths/vector.h"

inline float difference_magnitude(Vector3 a, Vector3 b) { return sumAbs(b - a); }

// Returns the harmonic mean of the changes in blocks of five samples. Blocks that do not change are left out. The
// result is low for a single jolt and high for many equal jolts.
float evenness_of(std::span<const float> changes);
// Returns the smallest autocorrelation for shifts of up to 14 samples, relative to the autocorrelation without a shift.
// The result is low for a short jolt, and high for changes that go on without a pause.
float min_autocorrelation(std::span<const float> changes);
// Returns the variance of the positions of the large changes, in samples squared.
float relative_deviation(std::span<const float> changes);
