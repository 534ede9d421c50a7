// What the host says while the firmware runs.
#pragma once
#include "gpu/protocol/layout.h"

bool kpqHostMessageHandler(void* context, u64 message);  // of endpoint 33, in interrupt context

// How often the host has rung for work of each level. It counts over.
extern volatile u8 kpqKicks[kGpuLevels];
