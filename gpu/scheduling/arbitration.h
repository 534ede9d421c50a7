// The data masters share the GPU's shader cores: each gets so many of 16 parts. Who has used least of them gets most, if
// its work is not less urgent.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include "gpu/work/channel.h"

void kpqArbiterSample(u32 keeps_shares);                     // now and then; then shares anew, or not
u64 use_of(u32 data_master);                                 // all since the start, as of the last sample
void kpqArbiterWeights(u64 vertex, u64 pixel, u64 compute);  // work in flight, 16 bits for each level
void arbitrate_begin(const Channel& channel);                // it has new work
void arbitrate_end(const Channel& channel);                  // some of its work is completed
void vary_arbitration(u32 tick);                             // as the host has set it for tests
