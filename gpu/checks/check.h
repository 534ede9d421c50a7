// What is done regularly while the GPU is on, on the background thread: above all, to see whether its work comes forward.
#pragma once
#include "common/types.h"

void begin_checks();
void end_checks();
void KPQAcceleratorCheckGPUProgress(u32 argument, u32& remaining);

// Checks without any work, one after the other; and those without running work.
extern u32 kpqIdlePasses, kpqSecondIdlePasses;
