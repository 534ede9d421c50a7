// Performance counters that the GPU itself writes into a buffer of the host. This collection stops whenever the GPU is
// switched off, and continues later at the same position.
#pragma once

void kpqPerfCollectStart();
void kpqPerfCollectStop();
// Stops all sampling by the GPU, waits until it has written all pending counters, and stores its position in the second
// buffer for the host. Does nothing if the counters were not set up since the GPU was last switched on.
void kpqCPMSQuiesce();
