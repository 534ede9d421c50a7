// A target is the memory that work draws or computes into. Several commands can share a target; the host is notified
// when all of them are done, in the order in which a context's targets were begun. Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/channel.h"

// Call these for each piece of work that has a target: list_target() when the work is accepted, use_target() when it is
// completed, and kpqTargetListRelease() after the channel's completed work was counted.
void list_target(Channel& channel, const Entry& entry);
void use_target(Channel& channel, const Entry& entry);
void kpqTargetListRelease(GpuTargetList* list, u32 tag);

void kpqTargetListInsert(u32 data_master, GpuTargetList* list, GpuTarget* target, u32 tag);
