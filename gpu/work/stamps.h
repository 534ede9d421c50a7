// Stamps. The stamp of a piece of work is written to memory when the work has ended, for the host and for work that
// waits for it.
#pragma once
#include "gpu/work/channel.h"

// Marks the entry as finished. Writes its stamp, and those of finished entries after it, as soon as all earlier entries
// have finished.
void kpqStampWrite(Entry& entry, u32* word, u32 stamp);

// Wakes all channels that wait for a stamp of the channel `awaited`, so that they check their barriers again.
// kNoGpuChannel: wakes the channels that wait for the host.
void kpqWakeWaiting(u32 awaited);
