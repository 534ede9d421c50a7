#include "kernel/host/crashlog_relay.h"

#include <algorithm>
#include <array>

#include "kernel/core/interrupts.h"
#include "kernel/host/endpoint.h"
#include "kernel/threads/workloop.h"

namespace {
constexpr u64 kRetryPeriod = 2'000'000;  // in microseconds

// Forwards messages in one direction. While the receiver has not started its endpoint, keeps only the latest message,
// and forwards it after the start.
class MessageForwarder {
 public:
  void begin(_ksq_endpoint_handle to) {
    *this = {};
    to_ = to;
  }

  void store(u64 word) {  // called in interrupt context
    if (!_ksq_mbi_endpoint_is_started(to_)) read_ = written_;
    words_[written_ % words_.size()] = word;
    ++written_;
    const bool has_overflowed = written_ - read_ > words_.size();
    if (has_overflowed) ++read_;
  }
  void forward() {
    u64 place, word;
    while (next(place, word)) {
      if (KSQ_mbi_endpoint_send_msg(to_, word, 0) != KSQ_ST_OK) return;
      const InterruptGuard off;
      read_ = std::max(read_, place + 1);  // store() may have discarded messages meanwhile
    }
  }

 private:
  bool next(u64& place, u64& word) const {
    const InterruptGuard off;
    place = read_;
    word = words_[read_ % words_.size()];
    return read_ < written_;
  }

  _ksq_endpoint_handle to_ = 0;
  std::array<u64, 8> words_{};
  u64 read_ = 0, written_ = 0;  // total words forwarded and received so far
};
MessageForwarder to_host, to_peer;

constinit KSQ_event_source words{};
constinit KSQ_timer_event_source retry{};

u32 forward_messages(void*) {
  to_host.forward();
  to_peer.forward();
  return 0;
}

bool on_message(void* direction, u64 word) {
  static_cast<MessageForwarder*>(direction)->store(word);
  ignore(_ksq_event_source_signal(&words));
  return true;
}

// Starts to forward the messages of an endpoint, beginning with those that have already arrived.
KSQ_status connect(_ksq_endpoint_handle from, MessageForwarder& direction) {
  const InterruptGuard off;
  for (u64 word; KSQ_mbi_endpoint_receive_msg(from, &word, 0) == KSQ_ST_OK;) direction.store(word);
  return KSQ_mbi_endpoint_attach(from, on_message, &direction);
}
}  // namespace

KSQ_status _ksq_crashlog_relay_start(u32 route) {
  const _ksq_endpoint_handle host = endpoint_handle(0, KSQ_EP_PEER_CRASHLOG);
  const _ksq_endpoint_handle peer = endpoint_handle(route, KSQ_EP_PEER_CRASHLOG);
  to_host.begin(host);
  to_peer.begin(peer);
  _ksq_event_source_init(&words, forward_messages, nullptr);
  _ksq_timer_event_source_init(&retry, forward_messages, nullptr);
  KSQ_status status = _ksq_workloop_add_event_source(&ksq_ep_work, &words);
  if (status == KSQ_ST_OK) status = _ksq_workloop_add_event_source(&ksq_ep_work, &retry);
  if (status == KSQ_ST_OK) status = connect(host, to_peer);
  if (status == KSQ_ST_OK) status = connect(peer, to_host);
  return status == KSQ_ST_OK ? _ksq_timer_event_source_arm(&retry, kRetryPeriod, true) : status;
}
