// Barriers: work can wait for stamps of other channels, or for words that the host writes.
#pragma once
#include "gpu/work/channel.h"

// Returns the channel whose stamp an entry still waits for, kGpuNoChannel if the host writes it, or kNobodyAwaited.
constexpr u32 kNobodyAwaited = kGpuNoChannel + 1;
u32 kpqBarrierCheck(const Entry& entry);
