// Removes work from its instance of a data master, because it is finished or has to continue later.
#pragma once
#include "gpu/work/data_master.h"

enum class RetireMode { kWriteStamp, kStop };
// Call when the stream of the instance's entry has ended, or has stopped at a command from which it can continue later.
void kpqStampRetire(DataMaster& master, u32 instance, RetireMode mode);
void kpqEntryRequeue(Entry& entry);

// Takes back an entry that the GPU has not started yet.
void kpqInstanceRelease(DataMaster& master, u32 instance);
