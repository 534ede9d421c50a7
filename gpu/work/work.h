// The operations that move work from state to state, in the order in which a piece of work meets them.
#pragma once
#include "gpu/work/channel.h"

// Background thread, when the host has rung for work.
void kpqSubmitWork(u32 data_master);
void kpqCommandRingSubmit(GpuChannelContext* context, u32 channel, u32 data_master);
void kpqChannelAccept(u32 data_master, u32 channel);
void kpqChannelComplete(u32 level, u32 data_master);

// Interrupt thread. The pick: the entry to run next, or null.
GpuEntry* kpqSchedulerPick(const ChannelMask& candidates, u32 data_master);
void kpqStampWrite(GpuEntry* entry, GpuPointer<u32> word, u32 stamp);
void kpqWakeWaiting(u32 awaited);  // kGpuNoChannel: they wait for the host
