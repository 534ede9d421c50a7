#include "sense/optical/votes.h"

#include "kernel/host/endpoint.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/workloop.h"
#include "sense/platform/links/smc.h"
#include "sense/platform/startup.h"

u8 optical_votes_are_silent[2];

namespace {
constexpr u64 kBegins = 0xB8B0, kIsOver = 0xB8B1, kUnknown = 0;

_ksq_lock vote_lock;  // protects the following variables
u32 gain_control, others;
u64 told = kIsOver;  // the latest message that the controller has accepted
constinit KSQ_timer_event_source retry{};

u32& votes_of(u32 client) { return client == 2 ? gain_control : others; }

u32 tell_what_is_new() {
  constexpr u64 kRetryAfter = 5'000'000;  // in microseconds
  const smc_msg message{.word = gain_control + others ? kBegins : kIsOver};
  const bool is_silent = optical_votes_are_silent[0] || optical_votes_are_silent[1];
  if (is_silent || told == message.word) return 0;
  const u32 status = smc_ep_send_sync(&message);
  told = status ? kUnknown : message.word;
  if (status) ignore(_ksq_timer_event_source_arm(&retry, kRetryAfter, false));
  return status;
}

u32 try_again(void*) {
  const LockGuard guard(vote_lock);
  tell_what_is_new();
  return 0;
}

bool start() {
  _ksq_timer_event_source_init(&retry, try_again, nullptr);
  return _ksq_workloop_add_event_source(&ksq_ep_work, &retry) == KSQ_ST_OK;
}
}  // namespace

START(optical_votes, start);

u32 hw_arbiter_client_vote(u32 client) {
  const LockGuard guard(vote_lock);
  ++votes_of(client);
  return tell_what_is_new();
}

u32 hw_arbiter_client_unvote(u32 client) {
  const LockGuard guard(vote_lock);
  u32& votes = votes_of(client);
  if (!votes) return 0;
  --votes;
  return tell_what_is_new();
}

void optical_votes_silence(bool first, bool second) {
  optical_votes_are_silent[0] = first;
  optical_votes_are_silent[1] = second;
  ignore(_ksq_event_source_signal(&retry));
}
