// Counts the work that is accepted and not yet completed, for each data master and level. The host reads these counts,
// too.
#pragma once
#include <bit>

#include "gpu/work/channel.h"

void change_in_flight_count(Channel& channel, s32 change);
// Returns a 16-bit count for each level, that of the most urgent level in the low bits.
u64 levels_with_work_in_flight(u32 data_master);
// Returns a mask for the level's count.
constexpr u64 priority_level_mask(u32 level) { return u64{0xFFFF} << 16 * level; }
constexpr u32 kLowestPriorityLevel = kGpuPriorityLevelCount - 1;

// Returns the most urgent level that has work.
inline u32 most_urgent_priority_level(u64 in_flight) {
  return static_cast<u32>(std::countr_zero(in_flight)) / 16;
}

// Returns whether there is work, and all of it has levels that are set in the mask `outranked` (see
// GpuChannelContext::outranked).
inline bool is_all_work_outranked(u64 in_flight, u64 outranked) {
  return in_flight && !(in_flight & ~outranked);
}

// Channels whose work begins after that of all other channels.
ChannelMask demoted_channels();
void set_demoted_channels(const ChannelMask& channels);
