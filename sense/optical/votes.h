// Notifies the system management controller when the first optical measurement begins and when the last one ends.
// Notifications are repeated until the controller accepts them.
#pragma once
#include "common/types.h"

// Each client votes while it needs optical measurements. Returns 1 if the controller has not accepted the notification
// yet; the vote counts nevertheless.
u32 hw_arbiter_client_vote(u32 client);
u32 hw_arbiter_client_unvote(u32 client);
// The second generation uses these names for the same functions.
inline u32 optical_hold_acquire(u32 kind) { return hw_arbiter_client_vote(kind); }
inline u32 optical_hold_release(u32 kind) { return hw_arbiter_client_unvote(kind); }

// Disables the notifications while at least one of the two flags is set. Both are settings of the host.
void optical_disable_smc_votes(bool first, bool second);
extern u8 optical_smc_votes_are_disabled[2];
