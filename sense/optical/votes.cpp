#include "sense/optical/votes.h"

#include "kernel/host/endpoint.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/workloop.h"
#include "sense/platform/links/smc.h"
#include "sense/platform/startup.h"

u8 optical_smc_votes_are_disabled[2];

namespace {
constexpr u64 kMeasurementStartedMessage = 0xB8B0, kMeasurementEndedMessage = 0xB8B1, kNoMessage = 0;

_ksq_lock vote_lock;  // protects the following variables
u32 gain_control, others;
u64 last_accepted = kMeasurementEndedMessage;  // the latest message that the controller has accepted
constinit KSQ_timer_event_source retry{};

u32& votes_of_client(u32 client) { return client == 2 ? gain_control : others; }

u32 send_vote_change() {
  constexpr u64 kRetryAfter = 5'000'000;  // in microseconds
  const smc_msg message{.word =
                            gain_control + others ? kMeasurementStartedMessage : kMeasurementEndedMessage};
  const bool is_disabled = optical_smc_votes_are_disabled[0] || optical_smc_votes_are_disabled[1];
  if (is_disabled || last_accepted == message.word) return 0;
  const u32 status = smc_ep_send_sync(&message);
  last_accepted = status ? kNoMessage : message.word;
  if (status) ignore(_ksq_timer_event_source_arm(&retry, kRetryAfter, false));
  return status;
}

u32 retry_send(void*) {
  const LockGuard guard(vote_lock);
  send_vote_change();
  return 0;
}

bool start() {
  // If only this image has restarted during a measurement, the controller has not been notified of its end yet.
  smc_ep_send(kMeasurementEndedMessage);
  _ksq_timer_event_source_init(&retry, retry_send, nullptr);
  return _ksq_workloop_add_event_source(&ksq_ep_work, &retry) == KSQ_ST_OK;
}
}  // namespace

REGISTER_START(optical_votes, start);

u32 hw_arbiter_client_vote(u32 client) {
  const LockGuard guard(vote_lock);
  ++votes_of_client(client);
  return send_vote_change();
}

u32 hw_arbiter_client_unvote(u32 client) {
  const LockGuard guard(vote_lock);
  u32& votes = votes_of_client(client);
  if (!votes) return 0;
  --votes;
  return send_vote_change();
}

void optical_disable_smc_votes(bool first, bool second) {
  optical_smc_votes_are_disabled[0] = first;
  optical_smc_votes_are_disabled[1] = second;
  ignore(_ksq_event_source_signal(&retry));
}
