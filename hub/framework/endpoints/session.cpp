#include "hub/framework/endpoints/session.h"

#include <array>

#include "hub/framework/endpoints/mailbox_endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"

namespace {
constinit std::array<EventDispatcher, 5> dispatchers;
constinit _ksq_lock lock;  // protects the dispatchers and their clients
}  // namespace

EventDispatcher& EventDispatcher::of(RunLoop& run_loop) {
  for (EventDispatcher& dispatcher : dispatchers) {
    if (dispatcher.run_loop_ == &run_loop) return dispatcher;
    if (dispatcher.run_loop_) continue;
    dispatcher.run_loop_ = &run_loop;
    dispatcher.source_.setAction<&EventDispatcher::run>(&dispatcher, run_loop);
    return dispatcher;
  }
  HMX_assert_fail_str("no dispatcher");
}

void EventDispatcher::Client::attach_to_run_loop(RunLoop& run_loop) {
  const LockGuard guard(lock);
  if (dispatcher_) HMX_assert_fail_str("a second dispatcher");
  dispatcher_ = &of(run_loop);
  dispatcher_->clients_.append(this);
  call_.argument = dispatcher_;
  call_.callback = [](void* dispatcher) { static_cast<EventDispatcher*>(dispatcher)->source_.request(); };
}

void EventDispatcher::Client::arm() {
  const LockGuard guard(lock);
  if (!std::exchange(is_armed_, true)) KSQ_timer_call_after(&call_, u64{delay} * 1000);
}

// Returns a client that is waiting to run, even if its delay has not passed yet.
EventDispatcher::Client* EventDispatcher::pop_armed_client() {
  const LockGuard guard(lock);
  for (Client& client : clients_) {
    if (!client.is_enabled || !client.is_armed_) continue;
    KSQ_timer_cancel(&client.call_);
    client.is_armed_ = false;
    return &client;
  }
  return nullptr;
}

void EventDispatcher::run() {
  while (Client* const client = pop_armed_client()) client->function_(client->object_);
}

void EndpointForceWakeSession::open(MailboxSharedMemoryEndpoint& endpoint, RunLoop& run_loop) {
  endpoint_ = &endpoint;
  wake_.attach<&EndpointForceWakeSession::send_pending_words>(this, run_loop);
}

void EndpointForceWakeSession::post(LinkWord word) {
  {
    PendingWord* const last = new PendingWord(word);
    const LockGuard guard(lock_);
    words_.append(last);
  }
  wake_.request();
}

std::unique_ptr<EndpointForceWakeSession::PendingWord> EndpointForceWakeSession::pop_first_word() {
  const LockGuard guard(lock_);
  std::unique_ptr<PendingWord> first(words_.first_or_null());
  if (first) words_.remove(first.get());
  return first;
}
void EndpointForceWakeSession::send_pending_words() {
  while (const auto waiting = pop_first_word()) endpoint_->sendRaw(waiting->word);
}

void EndpointSession::open(MailboxSharedMemoryEndpoint& endpoint, RunLoop& run_loop) {
  endpoint_ = &endpoint;
  if (force_wake_) force_wake_->open(endpoint, run_loop);
  flush_.init<&EndpointSession::flushEpStore>(this, run_loop);
}

void EndpointSession::send(LinkWord word) {
  if (force_wake_)
    force_wake_->post(word);
  else
    endpoint_->sendRaw(word);
}

void EndpointSession::serviceReceiveQueue() {
  has_records_ = true;
  flush_.arm();
}

// Sends the stored reports. Reports that do not fit into the ring are lost, which is logged.
void EndpointSession::flushEpStore() {
  const auto count_lost = [this] {
    EndpointStatistics statistics;
    return endpoint_->getStatistics(statistics) ? statistics.not_written : u16{0};
  };
  const u16 lost_before = count_lost();
  endpoint_->send_stored_reports();
  if (count_lost() != lost_before)
    HMX_os_log(kLogError, "%s: historical queue is full (%d:%s)", "flushEpStore",
               static_cast<int>(endpoint_->kind), endpoint_->name);
  if (std::exchange(has_records_, false)) endpoint_->read_ring_now();
}
