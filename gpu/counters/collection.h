// Performance counters that the GPU itself writes into a buffer of the host. This collection stops whenever the GPU is
// switched off, and continues later at the same position.
#pragma once

void kpqPerfCollectStart();
void kpqPerfCollectStop();
void kpqCPMSQuiesce();  // waits until the GPU has written all pending counters
