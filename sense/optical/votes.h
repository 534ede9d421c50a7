// Measurements that the rest of the watch should know of: the system management controller is told when the first one
// begins and when the last one is over, until it has understood.
#pragma once
#include "common/types.h"

u32 hw_arbiter_client_vote(u32 client);  // 1: there was no answer yet; it counts
u32 hw_arbiter_client_unvote(u32 client);
// The second generation's names.
inline u32 optical_hold_acquire(u32 kind) { return hw_arbiter_client_vote(kind); }
inline u32 optical_hold_release(u32 kind) { return hw_arbiter_client_unvote(kind); }

// The host may want it not to be told, for either reason.
void optical_votes_silence(bool first, bool second);
extern u8 optical_votes_are_silent[2];
