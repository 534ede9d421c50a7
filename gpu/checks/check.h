// Checks the GPU regularly while it is on, mainly to detect work that makes no progress. The checks run on the
// background thread.
#pragma once
#include "common/types.h"

void start_periodic_checks();
void stop_periodic_checks();
void KPQAcceleratorCheckGPUProgress(u32 argument, u32& remaining);

// The firmware switches the GPU off after a number of checks that have found no work. It counts:
//   kpqIdlePasses        successive checks without work
//   kpqSecondIdlePasses  all checks without work since start_periodic_checks(), if the host has requested this second count
//                        (GpuStateArea::second_idle)
extern u32 kpqIdlePasses, kpqSecondIdlePasses;
