// A target is the memory that work draws or computes into. Several commands can share a target; the host is notified
// when all of them are done. These notifications are sent in the order of the targets' sequence numbers. Callers must
// hold kpqWorkStateLock.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/channel.h"

// For work that has a target, call add_work_target_to_list() when the work is accepted, and
// record_completion_in_work_target() when it is completed. When all completed work of a channel has been recorded, call
// kpqTargetListRelease().
void add_work_target_to_list(Channel& channel, const Entry& entry);
void record_completion_in_work_target(Channel& channel, const Entry& entry);
void kpqTargetListRelease(GpuWorkTargetList* list, u32 tag);

void kpqTargetListInsert(u32 data_master, GpuWorkTargetList* list, GpuWorkTarget* target, u32 tag);
