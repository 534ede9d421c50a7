// The power controller samples the GPU's power while counters run.
#pragma once

void start_power_sampling();
void stop_power_sampling();  // also waits for the last sample
