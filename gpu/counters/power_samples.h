// The power controller samples the GPU's power while counters run.
#pragma once

void start_power_sampling();
void stop_power_sampling();  // also waits for the last sample
// Ends sampling without accessing the GPU. Call when the firmware starts: earlier firmware may have stopped while it
// took samples.
void disable_power_sampling();
