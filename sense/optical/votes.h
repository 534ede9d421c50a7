// Measurements that the rest of the watch should know of: the system management controller is told when the first one
// begins and when the last one is over.
#pragma once
#include "common/types.h"

u32 hw_arbiter_client_vote(u32 client);  // 1: there was no answer; it counts
u32 hw_arbiter_client_unvote(u32 client);
extern u8 optical_votes_are_silent[2];  // the host wants it so, for either reason
