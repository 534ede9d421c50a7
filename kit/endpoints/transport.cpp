#include "kit/endpoints/transport.h"

#include "kit/log.h"
#include "kit/work/dispatch_queue.h"

namespace {
std::size_t size_of(std::span<const Bytes> parts) {
  std::size_t size = 0;
  for (const Bytes part : parts) size += part.size();
  return size;
}

constexpr u64 kRetryInterval = 1000;  // microseconds
// Maximum size in bytes of an answer that is stored until the ring has space for it; similar to the capacity of a ring.
constexpr std::size_t kMaxQueuedAnswerSize = 16384;

ZLKDispatchQueue& endpoint_queue() {
  // The first endpoint creates the queue. This needs no lock, since only the thread "main" starts services at that
  // time.
  static constinit Ref<ZLKDispatchQueue> queue;
  if (!queue) queue = make<ZLKDispatchQueue>("q");
  return *queue;
}

IoStatus to_io_status(RingStatus answer) {
  switch (answer) {
    case RingStatus::written: return IoStatus::ok;
    case RingStatus::no_space: return IoStatus::overrun;
    case RingStatus::too_large: return IoStatus::no_space;
    case RingStatus::invalid_argument: return IoStatus::bad_argument;
    case RingStatus::corrupted: return IoStatus::error;
  }
  return IoStatus::error;
}
}  // namespace

KSQ_status MailboxSharedMemoryEndpoint::startAsync(Ref<ZLKWorkloop> workloop, _ksq_endpoint_handle handle) {
  ZLK_ASSERT(handle != 0 && handle != 0xFF, "_routing != 0 && _routing != (0xFF)");
  endpoint_queue();
  workloop_ = std::move(workloop);
  retry_timer_ = make<ZLKTimerEventSource>([this] {
    const LockGuard lock(answers_lock_);
    if (requested_space_) request_space();
  });
  if (const IoStatus status = workloop_->addEventSource(retry_timer_); status != IoStatus::ok) {
    zlk_log_error("addEventSource", static_cast<u32>(status));
    return KSQ_ST_NO_MEMORY;
  }
  const KSQ_status status = attach(handle, workloop_->getKernelWorkloop());
  if (status != KSQ_ST_OK) {
    zlk_log(kLogErrors, "%s failed! %d", __func__, static_cast<int>(+status));
    zlk_log_error("attach", status);
    zlk_log(kLogErrors, "%s: failed to create ZLKMailboxEventSource", __func__);
  }
  return status;
}

// Records may only be read on the workloop.
void MailboxSharedMemoryEndpoint::read_ring() {
  if (!workloop_->onThread()) {
    retry_reading();
    return;
  }
  if (activity() != LinkActivity::stopped &&
      __atomic_exchange_n(&has_pending_doorbell_, false, __ATOMIC_ACQ_REL)) {
    send_word(link_word(doorbell_command(), kLinkNewRecords));
    const LockGuard lock(answers_lock_);
    if (requested_space_) request_space();
  }
  LinkEndpoint::read_ring();
}

// Only logs the error instead of stopping the image: the other side has damaged its own connection, and can connect
// again.
void MailboxSharedMemoryEndpoint::on_ring_corrupted(const char* source, u32 line) {
  zlk_log(kLogErrors, "broken ring %s:%u", source, line);
}

// Words that concern the users of the endpoint are handled on the dispatch queue "q". While some of them are waiting
// there, later words also go through the queue, so that all words are handled in order.
void MailboxSharedMemoryEndpoint::handle_word(LinkWord word) {
  // The rings contain the indices, so their values in these two words are ignored. But kLinkWriteIndexChanged also
  // means that there are new records.
  if (word.command == kLinkReadIndexChanged) return;
  if (word.command == kLinkWriteIndexChanged) {
    retry_reading();
    return;
  }
  if (__atomic_load_n(&queued_words_, __ATOMIC_ACQUIRE) == 0 && !affects_clients(word)) {
    process_word(word);
    return;
  }
  // Messages from before the shutdown are still delivered.
  if (word.command == kLinkShutDown) LinkEndpoint::read_ring();
  __atomic_fetch_add(&queued_words_, 1, __ATOMIC_RELAXED);
  endpoint_queue().enqueue([this, word] {
    process_word(word);
    __atomic_fetch_sub(&queued_words_, 1, __ATOMIC_RELEASE);
  });
}

bool MailboxSharedMemoryEndpoint::affects_clients(LinkWord word) const {
  switch (word.command) {
    case kLinkStart:
    case kLinkStarted:
    case kLinkStop:
    case kLinkStopped:
    case kLinkShutDown:
    case kLinkShutDownDone:
    case kLinkSpaceAvailable: return true;
    case kLinkReady: return activity() != LinkActivity::shut_down;
    default: return false;
  }
}

void MailboxSharedMemoryEndpoint::dispatch_async(std::function<void()> work) {
  endpoint_queue().enqueue(std::move(work));
}

void MailboxSharedMemoryEndpoint::process_word(LinkWord word) {
  if (!receive(word))
    zlk_log(kLogInfo, "unexpected: msg=%016llx cmd: %x %s", static_cast<unsigned long long>(word.word),
            static_cast<u32>(+word.command), link_command_name(word.command));
}

void MailboxSharedMemoryEndpoint::on_activity_changed(LinkActivity activity) {
  switch (activity) {
    case LinkActivity::running:
      // Handles messages that arrived while the link was stopped, and sends the pending doorbells.
      retry_reading();
      if (!std::exchange(was_connected_, true)) client_.endpointStateChanged(SessionEvent::set_up);
      client_.endpointStateChanged(SessionEvent::connected);
      return;
    case LinkActivity::stopping:
    case LinkActivity::shutting_down: client_.endpointStateChanged(SessionEvent::will_disconnect); return;
    case LinkActivity::shut_down:
      was_connected_ = false;
      client_.endpointStateChanged(SessionEvent::terminated);
      return;
    default: return;
  }
}

void MailboxSharedMemoryEndpoint::release_ring_memory() {
  {
    const LockGuard lock(answers_lock_);
    queued_answers_.clear();
    has_queued_answers_ = is_space_available_ = false;
    requested_space_ = 0;
  }
  LinkEndpoint::release_ring_memory();  // afterwards, no more messages of the ended connection are delivered
  __atomic_add_fetch(&connection_count_, 1, __ATOMIC_RELEASE);
  own_ = nullptr;
}

LinkMemory MailboxSharedMemoryEndpoint::owner_ring_memory(u64 size) {
  own_ = client_.allocate_ring_memory(size);
  return own_ ? LinkMemory{own_->address(), own_->bytes} : LinkMemory{};
}

IoStatus MailboxSharedMemoryEndpoint::try_to_send(std::span<const Bytes> parts, u32 interface, u32 flags) {
  if (activity() == LinkActivity::shut_down) return IoStatus::offline;
  const bool is_stopped = activity() == LinkActivity::stopped;
  if (is_stopped) {
    __atomic_store_n(&has_pending_doorbell_, true, __ATOMIC_RELEASE);
    flags |= kRingWithoutDoorbell;
  }
  return to_io_status(LinkEndpoint::send(parts, interface, flags));
}

IoStatus MailboxSharedMemoryEndpoint::send(std::span<const Bytes> parts, u32 interface) {
  const IoStatus status = try_to_send(parts, interface, 0);
  if (status == IoStatus::overrun) {
    const LockGuard lock(answers_lock_);
    schedule_retry(size_of(parts));
  }
  return status;
}

IoStatus MailboxSharedMemoryEndpoint::send_or_queue(std::span<const Bytes> parts, u32 interface, u32 flags) {
  const LockGuard lock(answers_lock_);
  if (!has_queued_answers_)
    if (const IoStatus status = try_to_send(parts, interface, flags); status != IoStatus::overrun)
      return status;
  const std::size_t size = size_of(parts);
  if (size > kMaxQueuedAnswerSize) return IoStatus::no_space;
  QueuedAnswer answer{interface, flags, {}};
  answer.message.reserve(size);
  for (const Bytes part : parts) answer.message.insert(answer.message.end(), part.begin(), part.end());
  queued_answers_.push_back(std::move(answer));
  __atomic_store_n(&has_queued_answers_, true, __ATOMIC_RELEASE);
  schedule_retry(queued_answers_.back().message.size());
  return IoStatus::ok;
}

// Asks the other side to report when there is space for a message. The other side may report this at once, without
// having read anything. If there is still no space after such a report, this function therefore waits a little before
// it asks again.
void MailboxSharedMemoryEndpoint::schedule_retry(std::size_t length) {
  if (requested_space_) return;
  requested_space_ = length;
  if (std::exchange(is_space_available_, false))
    retry_timer_->setInterval(kRetryInterval, false);
  else
    request_space();
}

void MailboxSharedMemoryEndpoint::request_space() {
  LinkWord request = link_word(kLinkRingFull);
  request.length = requested_space_;
  send_word(request);
}

void MailboxSharedMemoryEndpoint::on_space_available() {
  {
    const LockGuard lock(answers_lock_);
    requested_space_ = 0;
    is_space_available_ = true;
    send_queued_answers();
    if (has_queued_answers_) {
      schedule_retry(queued_answers_[0].message.size());
      return;
    }
  }
  retry_reading();
  client_.endpointStateChanged(SessionEvent::space_available);
}

void MailboxSharedMemoryEndpoint::send_queued_answers() {
  auto answer = queued_answers_.begin();
  for (; answer != queued_answers_.end(); ++answer) {
    const auto send = [&] {
      const Bytes message = answer->message;
      return try_to_send({&message, 1}, answer->interface, answer->flags);
    };
    IoStatus status = send();
    if (status == IoStatus::no_space && client_.replace_with_error(answer->message)) status = send();
    if (status == IoStatus::overrun) break;
  }
  queued_answers_.erase(queued_answers_.begin(), answer);
  __atomic_store_n(&has_queued_answers_, !queued_answers_.empty(), __ATOMIC_RELEASE);
}
