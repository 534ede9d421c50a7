// Performance counters, of three kinds: registers that the firmware samples from a list (register_sampler), buffers
// that the GPU fills by itself (collection), and sources that the host describes (sources, session). They count only
// while the GPU is on. The rest of the firmware calls the functions below.
#pragma once

// Call before work begins again. `was_off`: the GPU was off, and has lost its counters.
void restore_counters(bool was_off);
void suspend_counters();  // call before the GPU is switched off

// Called when a recovery begins. postpone_collection() stops the counter buffers that the GPU fills by itself, and
// stop_counters_for_recovery() stops all other counters. The host has to start all these counters again.
void postpone_collection();
void stop_counters_for_recovery();
