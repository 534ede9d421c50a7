#include "sense/platform/links/mbox_ll.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "kernel/core/context.h"
#include "kernel/crash.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "sense/platform/links/mbox_ll_endpoint.h"
#include "sense/platform/timebase.h"

mbox_ll_stats _mbox_ll_log[7];
mbox_ll_errors mbox_ll_link_errors;

namespace {
enum ClientState : u32 { not_ready, ready_message_requested, ready_message_delivered };

struct {
  mbox_ll_config config;
  SharedRingMemory pool;
  std::span<mbox_ll_endpoint> endpoints;
  _ksq_semaphore work;
  ClientState client = not_ready;
  bool begins = true;
} layer;

bool are_valid_endpoints(std::span<const u32> endpoints) {
  for (std::size_t i = 0; i < endpoints.size(); ++i) {
    const auto others = endpoints.first(i);
    if (!is_application_endpoint(endpoints[i]) || mbox_ll_route_index(endpoints[i]) == kNoRouteIndex ||
        std::ranges::find(others, endpoints[i]) != others.end())
      return false;
  }
  return true;
}

bool restart_mailbox_route() {
  return _ksq_mbi_route_set_enabled(0, false) == KSQ_ST_OK &&
         _ksq_mbi_route_set_enabled(0, true) == KSQ_ST_OK;
}

bool mbox_ll_rx_notify(void*, u64) {
  ignore(KSQ_semaphore_signal(&layer.work));
  return false;  // the word stays in the endpoint's queue
}

bool create_endpoints(std::span<const u32> numbers) {
  auto* const records = static_cast<mbox_ll_endpoint*>(std::calloc(numbers.size(), sizeof(mbox_ll_endpoint)));
  if (!records) return false;
  for (std::size_t i = 0; i < numbers.size(); ++i)
    std::construct_at(&records[i], numbers[i], layer.pool, layer.config);
  layer.endpoints = {records, numbers.size()};
  return true;
}

bool attach(const mbox_ll_endpoint& endpoint) {
  return KSQ_mbi_endpoint_attach(endpoint.handle, mbox_ll_rx_notify, nullptr) == KSQ_ST_OK &&
         _ksq_mbi_endpoint_start(endpoint.handle) == KSQ_ST_OK;
}

// If only this image has restarted, answers to the previous run may still wait. If that run has read only a part
// of an answer, the rest is invalid.
void discard_words_for_previous_run() {
  for (const mbox_ll_endpoint& endpoint : layer.endpoints)
    for (u64 word; KSQ_mbi_endpoint_receive_msg(endpoint.handle, &word, 0) == KSQ_ST_OK;) {
    }
}

bool are_all_words_read() {
  MailboxControl outbox;
  return _ksq_dev_control(&KSQ_DEV_WRAPPER_OUTBOX, KSQ_MAILBOX_READ_REGISTER, KSQ_MAILBOX_CONTROL,
                          &outbox.word) == KSQ_ST_OK &&
         outbox.empty;
}

bool awaits_answer(const mbox_ll_endpoint& endpoint) {
  return endpoint.state() < LinkConversation::waiting_until_ready;
}

// Waits until there are words or requests. If the other side restarts after it has read an endpoint's first word, it
// never answers. So this word is repeated after 0.75 seconds, and then more and more rarely. Unread words are not
// repeated, since they would fill the other side's queue. Neither are words that were read only recently: the other side
// would answer both, and the link would be opened twice. Nor is a word repeated while its answer arrives, since the rest
// of the answer would then be invalid.
void wait_for_work() {
  constexpr u64 kFirstPause = 250'000;
  static u64 pause, next_check;  // in microseconds
  static bool were_read;         // whether the other side had read all words at the last check
  if (std::ranges::none_of(layer.endpoints, awaits_answer)) {
    pause = 0;
    were_read = false;
    ignore(KSQ_semaphore_wait(&layer.work));
    return;
  }
  const u64 now = microseconds_now();
  if (!pause || now >= next_check) {
    if (were_read)
      for (mbox_ll_endpoint& endpoint : layer.endpoints)
        if (awaits_answer(endpoint) && now - endpoint.last_word_time() >= kFirstPause) endpoint.begin();
    were_read = pause && !were_read && are_all_words_read();
    pause = pause ? 2 * pause : kFirstPause;
    next_check = now + pause;
  }
  ignore(KSQ_semaphore_wait_timeout(&layer.work, static_cast<s64>(next_check - now)));
}

void mbox_ll_rx_thread(void*) {
  discard_words_for_previous_run();
  for (;; wait_for_work()) {
    if (__atomic_exchange_n(&layer.begins, false, __ATOMIC_ACQ_REL))
      for (mbox_ll_endpoint& endpoint : layer.endpoints) endpoint.begin();
    for (mbox_ll_endpoint& endpoint : layer.endpoints) endpoint.read_pending_words();
    if (layer.client != ready_message_requested) continue;
    for (mbox_ll_endpoint& endpoint : layer.endpoints) endpoint.set_client_ready();
    layer.client = ready_message_delivered;
  }
}

mbox_ll_endpoint* endpoint_for(u32 interface) {
  const auto found =
      std::ranges::find(layer.endpoints, layer.config.endpoint_of(interface), &mbox_ll_endpoint::number);
  return found == layer.endpoints.end() ? nullptr : &*found;
}
}  // namespace

bool mbox_ll_init(const mbox_ll_config& config) {
  layer.config = config;
  return are_valid_endpoints(config.endpoints) && restart_mailbox_route() &&
         create_endpoints(config.endpoints) && std::ranges::all_of(layer.endpoints, attach) &&
         KSQ_thread_create(config.thread_name, mbox_ll_rx_thread, nullptr, nullptr, config.stack_size,
                           config.priority);
}

void mbox_ll_on_clients_ready() {
  if (layer.client != not_ready) KSQ_abort("[mbox ll]: update client state err %d", layer.client);
  layer.client = ready_message_requested;
  ignore(KSQ_semaphore_signal(&layer.work));
}

void mbox_ll_restart() {
  __atomic_store_n(&layer.begins, true, __ATOMIC_RELEASE);
  ignore(KSQ_semaphore_signal(&layer.work));
}

bool mbox_ll_is_open(u32 interface) {
  mbox_ll_endpoint* const endpoint = endpoint_for(interface);
  return endpoint && endpoint->has_usable_rings();
}

MboxSendResult mbox_ll_send(u32 interface, std::span<const PayloadPart> parts) {
  if (!KSQ_arch_in_thread_context()) return kMboxWrongContext;
  mbox_ll_endpoint* const endpoint = endpoint_for(interface);
  return endpoint ? endpoint->send(interface, parts) : kMboxUnknownInterface;
}

void mbox_ll_stats_reset() { std::ranges::fill(_mbox_ll_log, mbox_ll_stats()); }

u32 mbox_ll_route_index(u32 endpoint) {
  const KSQ_endpoint_record* const table = KSQ_platform_mbi_config;
  for (u32 i = 0; table[i].queue_depth; ++i)
    if (table[i].number == endpoint) return i;
  return kNoRouteIndex;
}
