// Barriers: work can wait for stamps of other channels, or for words that the host writes.
#pragma once
#include "gpu/work/channel.h"

// Returns what the entry still waits for: the number of a channel that has to write a stamp, kNoGpuChannel if the host
// has to write a word, or kNoPendingBarrier. Once it has returned kNoPendingBarrier, the entry's barriers are not read
// again, since the host may reuse their words.
constexpr u32 kNoPendingBarrier = kNoGpuChannel + 1;
u32 kpqBarrierCheck(Entry& entry);
