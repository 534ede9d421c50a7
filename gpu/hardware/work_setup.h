#pragma once

void kpqGpuWorkSetup();      // call after the GPU was switched on: sets the registers that all work relies on
void disconnect_counters();  // disconnects the performance counters from all data masters
