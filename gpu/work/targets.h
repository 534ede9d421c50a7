// What work draws into, or computes, is a target. Several commands share one; the host is told when all of them are done,
// in the order in which a context's targets were begun. Called with kpqWorkStateLock.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/channel.h"

// For each piece of work that has a target: when it is accepted, when it is completed, and when its channel's completed
// work has been counted.
void list_target(Channel& channel, const Entry& entry);
void use_target(Channel& channel, const Entry& entry);
void kpqTargetListRelease(GpuTargetList* list, u32 tag);

void kpqTargetListInsert(u32 data_master, GpuTargetList* list, GpuTarget* target, u32 tag);
