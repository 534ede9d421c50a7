// Checks the GPU regularly while it is on, mainly to detect work that makes no progress. The checks run on the
// background thread.
#pragma once
#include "common/types.h"

void begin_checks();
void end_checks();
void KPQAcceleratorCheckGPUProgress(u32 argument, u32& remaining);

// The number of successive checks that have found no work, and the number of all checks since begin_checks() that have
// found no work while the host's second_idle[0] was 1.
extern u32 kpqIdlePasses, kpqSecondIdlePasses;
