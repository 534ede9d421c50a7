// The GPU streams counters into a buffer of the host's by itself. That ends whenever it is switched off, and goes on
// where it was.
#pragma once

void kpqPerfCollectStart();
void kpqPerfCollectStop();
void kpqCPMSQuiesce();  // nothing of it is on its way any more
