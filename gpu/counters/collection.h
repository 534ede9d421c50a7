// The GPU writes counters into a buffer of the host's by itself. This stops whenever the GPU is switched off, and
// continues later at the same position.
#pragma once

void kpqPerfCollectStart();
void kpqPerfCollectStop();
void kpqCPMSQuiesce();  // waits until the GPU has written all pending counters
