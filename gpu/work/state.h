// Queries about the work as a whole. The caller may hold kpqWorkStateLock, but need not.
#pragma once
#include "gpu/protocol/data_masters.h"
#include "gpu/work/channel.h"

bool kpqRingsPending();  // whether the host's rings have entries that the firmware has not taken
bool has_work();         // whether any work is running or could continue
inline bool has_remaining_work() { return has_work() || kpqRingsPending(); }
// Returns whether vertex work waits for memory. Since pixel work returns memory, pixel work then has to run regardless
// of other conditions.
bool vertex_work_needs_memory();
// Returns whether all running vertex work waits for memory, so that none of it can make progress.
bool is_vertex_work_waiting();
bool needs_memory(const GpuVertexInstance& instance);
bool has_stalled_queue();  // whether at least one data master is stuck
bool kpqMayStartWork();    // whether the GPU stays on and needs no recovery

bool kpqInstanceGroupActive(u32 data_master, u32 group);
u32 kpqHighestQueueState(u32 data_master);  // returns a GpuQueueProgress::State

void reset_progress_states();  // marks all queues as progressing
// Clears the states of running work in the host's memory. No work is running when the firmware starts, or after the
// host has discarded all work.
void clear_data_master_states();

// Marks stalled queues as progressing if their data master has no work on the GPU any more, or only work that waits for
// memory: they need no recovery.
bool reset_progress_of_idle_masters();  // returns whether it has marked any queue
// If a hang is suspected, calls reset_progress_of_idle_masters(). If this clears any queue, makes the recovery thread
// check again.
void kpqRecoveryRecheck();
