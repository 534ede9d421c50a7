#include "kernel/host/crashlog_relay.h"

#include "kernel/host/endpoint.h"
#include "kernel/power/platform.h"

namespace {
constexpr u64 kRetryPeriod = 2'000'000;  // microseconds

// A coprocessor may say where its log will be while the host does not listen. Then the last word counts.
struct Direction {
  _ksq_endpoint_handle from = 0, to = 0;
  u64 word = 0;
  bool has_word = false;

  void pass_on() {
    while (KSQ_mbi_endpoint_receive_msg(from, &word, 0) == KSQ_ST_OK) has_word = true;
    if (has_word && KSQ_mbi_endpoint_send_msg(to, word, 0) == KSQ_ST_OK) has_word = false;
  }
};
Direction to_host, to_peer;

constinit KSQ_event_source words{};
constinit KSQ_timer_event_source retry{};

u32 pass_on(void*) {
  to_host.pass_on();
  to_peer.pass_on();
  return 0;
}

bool has_come(void*, u64) {
  ignore(_ksq_event_source_signal(&words));
  return false;  // it waits in the endpoint's queue
}
}  // namespace

KSQ_status _ksq_crashlog_relay_start(u32 route) {
  const _ksq_endpoint_handle host = endpoint_handle(0, KSQ_EP_PEER_CRASHLOG);
  const _ksq_endpoint_handle peer = endpoint_handle(route, KSQ_EP_PEER_CRASHLOG);
  to_host = {peer, host};
  to_peer = {host, peer};
  _ksq_event_source_init(&words, pass_on, nullptr);
  _ksq_timer_event_source_init(&retry, pass_on, nullptr);
  KSQ_status status = _ksq_workloop_add_event_source(&ksq_ep_work, &words);
  if (status == KSQ_ST_OK) status = _ksq_workloop_add_event_source(&ksq_ep_work, &retry);
  for (const _ksq_endpoint_handle endpoint : {host, peer})
    if (status == KSQ_ST_OK) status = KSQ_mbi_endpoint_attach(endpoint, has_come, nullptr);
  return status == KSQ_ST_OK ? _ksq_timer_event_source_arm(&retry, kRetryPeriod, true) : status;
}
