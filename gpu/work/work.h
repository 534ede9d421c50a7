// The operations that move work from state to state, in the order in which a piece of work meets them.
#pragma once
// needs: gpu/work/in_flight.cpp
#include <bit>

#include "gpu/memory/init_data.h"
#include "gpu/work/channel.h"

class DataMaster;

// Background thread, when the host has rung for work; without the lock.
void kpqSubmitWork(u32 data_master);

// Background thread. Whether there is something new to dispatch; then kpqRunWork() is due.
bool kpqCommandRingSubmit(GpuChannelContext* context, u32 channel, u32 data_master);
bool kpqChannelAccept(u32 channel);
bool kpqChannelComplete(u32 level, u32 data_master);

// A channel for a context, with the number of its first entry. Null: it has another one, or the context makes no sense.
Channel* kpqSchedulerBind(GpuChannelContext* context, u32 data_master, u32 first, u32 channel,
                          const CommandRing& ring);
void kpqSchedulerUnbind(Channel& channel);
CommandRing command_ring_of(const GpuChannelContext& context);  // of size 0: none

// Whose stamp an entry still has to wait for: a channel's, the host's (kGpuNoChannel), or
constexpr u32 kNobodyAwaited = kGpuNoChannel + 1;
u32 kpqBarrierCheck(const Entry& entry);

// Interrupt thread, whenever kpqRunWork() or the GPU has called. The pick: the entry to run next, or null.
void kpqCompletionPass();
Entry* kpqSchedulerPick(const ChannelMask& candidates, u32 data_master);
void kpqStampWrite(Entry& entry, u32* word, u32 stamp);
void kpqWakeWaiting(u32 awaited);  // kGpuNoChannel: they wait for the host

// An instance has come to the end of its entry's stream, or to a place where the entry can wait for another turn.
enum class Retire { kWritesStamp, kStops };
void kpqStampRetire(DataMaster& master, u32 instance, Retire mode);
void kpqEntryRequeue(Entry& entry);
void kpqInstanceRelease(DataMaster& master, u32 instance);  // it had not begun, and will from its start

// What host and scheduler see of it.
void count_in_flight(Channel& channel, s32 change);
u64 levels_in_flight(u32 data_master);  // 16 bits for each level
constexpr u32 kLowestLevel = kGpuLevels - 1;
// The most urgent one that has any.
inline u32 highest_level(u64 in_flight) { return static_cast<u32>(std::countr_zero(in_flight)) / 16; }
ChannelMask demoted_channels();  // they come last
void set_demoted(const ChannelMask& channels);
