// Dispatches the GPU's work: the operations that move a piece of work from state to state, in the order in which they
// are applied.
#pragma once
#include "gpu/work/channel.h"

// Submits new work after the host has rung a doorbell for it. Called on the background thread. The caller must not hold
// kpqWorkStateLock.
void kpqSubmitWork(u32 data_master);

// Called on the background thread. Each function returns whether there is new work to dispatch; then the caller has to
// call kpqRunWork(). The channel for kpqCommandRingSubmit() must be free or belong to the context.
bool kpqCommandRingSubmit(GpuChannelContext* context, u32 channel, u32 data_master);
bool kpqChannelAccept(u32 channel);
bool kpqChannelComplete(u32 level, u32 data_master);

// Binds a free channel to a context whose next entry has the number `first`. Returns null if another context has the
// channel, or if the context is invalid.
Channel* kpqSchedulerBind(GpuChannelContext* context, u32 data_master, u32 first, u32 channel,
                          const CommandRing& ring);
void kpqSchedulerUnbind(Channel& channel);
CommandRing command_ring_of(const GpuChannelContext& context);  // of size 0 if the context has none

// Set while some work has to stay in the host's ring until a channel is released.
extern bool kpqChannelIsAwaited;

// Called on the interrupt thread after kpqRunWork() or an interrupt of the GPU.
void kpqCompletionPass();

// Returns the entry to run next, or null if none can run now.
Entry* kpqSchedulerPick(const ChannelMask& candidates, u32 data_master);

// Discards all work at the host's request. The caller ensures that none is running: the GPU is off, or a recovery holds
// all threads.
void kpqDataMasterOpsInit();
