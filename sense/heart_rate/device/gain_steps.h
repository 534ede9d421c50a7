// Records the steps of gain control for diagnosis.
#pragma once
#include <span>

#include "common/types.h"

// Call for each frame. Records the frame's measurements that are not settled. `codes`: the frame's sample
// codes, see AgcSamples.
void record_gain_steps(std::span<const u16> codes, u64 time);
