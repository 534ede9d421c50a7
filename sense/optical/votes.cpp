#include "sense/optical/votes.h"

#include "kernel/threads/lock.h"
#include "sense/platform/links/smc.h"

u8 optical_votes_are_silent[2];

namespace {
constexpr u64 kBegins = 0xB8B0, kIsOver = 0xB8B1;

_ksq_lock lock;  // guards the votes
u32 gain_control, others;

u32& votes_of(u32 client) { return client == 2 ? gain_control : others; }
u32 tell(u64 word) {
  const smc_msg message{.word = word};
  const bool is_silent = optical_votes_are_silent[0] || optical_votes_are_silent[1];
  return is_silent ? 0 : smc_ep_send_sync(&message);
}
}  // namespace

// A vote counts although its message was not answered: the next one has to begin or end what there is.
u32 hw_arbiter_client_vote(u32 client) {
  const LockGuard guard(lock);
  ++votes_of(client);
  return gain_control + others == 1 ? tell(kBegins) : 0;
}

u32 hw_arbiter_client_unvote(u32 client) {
  const LockGuard guard(lock);
  u32& votes = votes_of(client);
  if (!votes) return 0;
  --votes;
  return gain_control + others ? 0 : tell(kIsOver);
}
