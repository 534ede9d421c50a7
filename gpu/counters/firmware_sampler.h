// Source 0: the firmware reads counters itself, where work begins and ends, and regularly by the sampler thread while
// nothing else is to be done.
#pragma once
#include "common/types.h"

extern volatile bool kpqSamplerRunning;
void stop_sampler();  // and waits until the thread has left it; without kpqWorkStateLock

// Of the sampler thread.
void kpqSamplerService(u32 event, u32& remaining);
void kpqSamplerKick(u32 event, u32& remaining);

void forget_last_sample();  // the GPU's counters begin anew
void kpqPerfCtrSample(u32 buffer, u32 reason, u32 kind, u32 instance, u32 argument, u32 tag,
                      const void* work);
