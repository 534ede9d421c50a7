// Performance counters, of which there are three kinds: registers that the firmware samples from a list (register_sampler),
// buffers that the GPU fills by itself (collection), and sources that the host describes (sources, session). They count
// only while the GPU is on. This is what the rest of the firmware tells them.
#pragma once

void restore_counters();  // the GPU is on again
void rest_counters();     // it is switched off next

// A recovery begins: the host starts them anew.
void postpone_collection();
void drop_counters();
