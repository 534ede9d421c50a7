// The power controller samples the GPU's power while counters run.
#pragma once

void begin_power_samples();
void end_power_samples();  // also waits for the last sample
