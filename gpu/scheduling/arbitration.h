// Distributes the GPU's shader cores among the data masters, in shares of one sixteenth. Among the data masters with
// the most urgent work, the one that has recently used the GPU least gets the largest share.
//
// Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/work/channel.h"

// Call regularly: measures the use, then sets new shares unless `keeps_shares` is set.
void kpqArbiterSample(u32 keeps_shares);
u64 total_usage(u32 data_master);  // total use since the start, up to the last sample
// The arguments are counts of each data master's work in flight, with 16 bits per priority level.
void kpqArbiterWeights(u64 vertex, u64 pixel, u64 compute);
void on_channel_work_added(const Channel& channel);      // call when the channel has new work
void on_channel_work_completed(const Channel& channel);  // call when some of the channel's work is completed
void apply_test_arbitration(u32 tick);  // for tests: changes the shares as the host has requested
