// The threads of the firmware, and what they know from the start.
#pragma once
#include "common/types.h"

struct _ksq_thread;

extern _ksq_thread* kpqThreads[5];  // by their GpuContext
extern u64 kpqTimeOffset;           // from the local time to the host's

void kpqPrintBanner();
void kpqInterruptThread(void*);
void kpqPowerThread(void*);
void kpqSamplerThread(void*);
void kpqRecoveryThread(void*);
[[noreturn]] void kpqBackgroundLoop();
