// Counter source 0, the firmware's own sampler. It reads counters when work begins and ends, and regularly on the
// sampler thread while the other threads are idle.
#pragma once
#include "common/types.h"

extern volatile bool kpqSamplerRunning;
// Waits until the sampler thread has stopped. The caller must not hold kpqWorkStateLock, which that thread may need.
void stop_sampler();

// Event handlers of the sampler thread.
void kpqSamplerService(u32 event, u32& remaining);
void kpqSamplerKick(u32 event, u32& remaining);

void reset_last_sample();  // call when the GPU's counters restart
void kpqPerfCtrSample(u32 buffer, u32 reason, u32 kind, u32 instance, u32 argument, u32 tag,
                      const void* work);
