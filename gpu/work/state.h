// What others ask about the work as a whole, with or without kpqWorkStateLock.
#pragma once
#include "gpu/protocol/data_masters.h"
#include "gpu/work/channel.h"

bool kpqRingsPending();  // the host has written something that is not taken yet
bool has_work();         // something could go on, or runs
inline bool is_anything_left() { return has_work() || kpqRingsPending(); }
bool vertex_needs_memory();  // which pixel work frees, so that this has to run whatever else is going on
bool vertex_only_waits();    // for memory: nothing of it can come forward
bool needs_memory(const GpuVertexInstance& instance);
bool has_stalled_queue();  // some data master does not come forward
bool kpqMayStartWork();    // the GPU is to stay on, and nothing has to be recovered

bool kpqInstanceGroupActive(u32 data_master, u32 group);
u32 kpqHighestQueueState(u32 data_master);  // a GpuProgress::State

// Queues that stood still and have no work on the GPU any more need no recovery.
bool clear_idle_suspects();  // returns whether there were any
void kpqRecoveryRecheck();  // also lets the recovery thread look again, if it has put off a recovery because of them
