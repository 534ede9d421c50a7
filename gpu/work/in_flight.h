// Counts the work that is accepted and not yet completed, for each data master and level. The host reads these counts, too.
#pragma once
#include <bit>

#include "gpu/work/channel.h"

void count_in_flight(Channel& channel, s32 change);
u64 levels_in_flight(u32 data_master);  // 16 bits for each level
constexpr u32 kLowestLevel = kGpuLevels - 1;
// Returns the most urgent level that has work.
inline u32 highest_level(u64 in_flight) { return static_cast<u32>(std::countr_zero(in_flight)) / 16; }

// Channels whose work begins after that of all others.
ChannelMask demoted_channels();
void set_demoted(const ChannelMask& channels);
