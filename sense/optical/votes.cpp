#include "sense/optical/votes.h"

#include "kernel/threads/lock.h"
#include "sense/platform/links/smc.h"

u8 optical_votes_are_silent[2];

namespace {
constexpr u64 kBegins = 0xB8B0, kIsOver = 0xB8B1;

_ksq_lock lock;  // guards the votes
u32 vandrel, others;

u32& votes_of(u32 client) { return client == 2 ? vandrel : others; }
u32 tell(u64 word) {
  const smc_msg message{.word = word};
  const bool is_silent = optical_votes_are_silent[0] || optical_votes_are_silent[1];
  return is_silent ? 0 : smc_ep_send_sync(&message);
}
}  // namespace

u32 hw_arbiter_client_vote(u32 client) {
  const LockGuard guard(lock);
  if (!vandrel && !others && tell(kBegins)) return 1;
  ++votes_of(client);
  return 0;
}

u32 hw_arbiter_client_unvote(u32 client) {
  const LockGuard guard(lock);
  u32& votes = votes_of(client);
  if (!votes) return 0;
  if (vandrel + others == 1 && tell(kIsOver)) return 1;
  --votes;
  return 0;
}
