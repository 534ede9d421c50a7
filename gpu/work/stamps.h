// The stamp of a piece of work tells the host, and work that waits for it, that it has ended.
#pragma once
#include "gpu/work/channel.h"

// The entry has ended. Writes its stamp, and those of the ended entries behind it, once all entries before it have ended.
void kpqStampWrite(Entry& entry, u32* word, u32 stamp);

// Lets channels look again that wait for this one, or (kGpuNoChannel) for the host.
void kpqWakeWaiting(u32 awaited);
