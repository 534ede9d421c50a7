// Records the steps of gain control for diagnosis.
#pragma once
#include <span>

#include "sense/variants/second_generation/optical/gain_monitor.h"

// Call for each frame. Records the frame's measurements that are not settled. `codes`: the frame's sample
// codes, see AgcSamples.
void record_gain_steps(std::span<const u16> codes, u64 time);
void record_gain_comparison(const GainMonitor& monitor, const GainComparison& comparison);
