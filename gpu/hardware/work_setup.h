#pragma once

void kpqGpuWorkSetup();   // sets the GPU's registers as all work expects them, after the GPU was off
void feed_no_counters();  // performance counters get nothing from any data master
