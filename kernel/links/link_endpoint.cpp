#include "kernel/links/link_endpoint.h"

#include <algorithm>
#include <utility>

#include "kernel/assert.h"
#include "kernel/crash.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/cache.h"

namespace {
bool is_doorbell(LinkWord word) {
  return word.command == kLinkNotifyClient || word.command == kLinkNotifyOwner;
}
}  // namespace

const iop_ringbuffer_callbacks LinkEndpoint::kRingCallbacks = {
    .invalidate = [](void* ring, u32 at,
                     u32 size) { KSQ_dcache_invalidate(static_cast<Ring*>(ring)->base + at, size); },
    .clean = [](void* ring, u32 at, u32 size) { KSQ_cache_clean(static_cast<Ring*>(ring)->base + at, size); },
    .notify =
        [](void* ring, const RingWrite& write) {
          Ring& written = *static_cast<Ring*>(ring);
          written.due = written.bell.on_record_written(write);
        },
    .abort = [](void* ring, const char* source,
                u32 line) { static_cast<Ring*>(ring)->endpoint->on_ring_corrupted(source, line); },
};

KSQ_status LinkEndpoint::attach(_ksq_endpoint_handle handle, KSQ_workloop& workloop) {
  handle_ = handle;
  _ksq_event_source_init<&LinkEndpoint::serve>(&words_, this);
  if (const KSQ_status status = _ksq_workloop_add_event_source(&workloop, &words_)) return status;
  if (const KSQ_status status = KSQ_mbi_endpoint_attach(handle, on_message, this)) return status;
  const auto on_change = [](void* endpoint, bool started) {
    if (started) static_cast<LinkEndpoint*>(endpoint)->on_started();
  };
  if (const KSQ_status status = _ksq_mbi_endpoint_watch(handle, on_change, this)) return status;
  if (const KSQ_status status = _ksq_power_register_sleep_callback(on_power_changed, this)) return status;
  begin();
  return _ksq_event_source_signal(&words_);  // the other side may already have sent words
}

// Checks the rings after a sleep, because a doorbell can be lost if the other side rings it while the image loses its
// power. The records in the rings remain.
void LinkEndpoint::on_power_changed(void* endpoint, const KSQ_power_change& change) {
  if (change.is_power_up()) static_cast<LinkEndpoint*>(endpoint)->retry_reading();
}

void LinkEndpoint::retry_reading() {
  __atomic_store_n(&has_records_, true, __ATOMIC_RELEASE);
  ignore(_ksq_event_source_signal(&words_));
}

// Called in interrupt context. Doorbells are consumed here, so that they cannot fill the endpoint's queue.
bool LinkEndpoint::on_message(void* context, u64 message) {
  LinkEndpoint& endpoint = *static_cast<LinkEndpoint*>(context);
  const bool is_bell = is_doorbell({message});
  if (is_bell) {
    endpoint.retry_reading();
  } else {
    endpoint.on_word_received({message});
    ignore(_ksq_event_source_signal(&endpoint.words_));
  }
  return is_bell;
}

// Handles the endpoint's events. deliver() may let the workloop handle other events before it returns; events for this
// endpoint are then handled after deliver() has returned.
void LinkEndpoint::serve() {
  if (std::exchange(serving_, ServiceState::rerun_requested) != ServiceState::idle) return;
  send_pending_words();
  while (std::exchange(serving_, ServiceState::running) == ServiceState::rerun_requested) {
    for (LinkWord word; KSQ_mbi_endpoint_receive_msg(handle_, &word.word, 0) == KSQ_ST_OK;)
      if (is_doorbell(word)) {  // on_message() consumes all doorbells that arrive after it was attached
        has_records_ = true;
      } else {
        read_new_records();  // handles records that were written before this word was sent
        handle_word(word);
      }
    read_new_records();
  }
  serving_ = ServiceState::idle;
}

void LinkEndpoint::read_new_records() {
  if (__atomic_exchange_n(&has_records_, false, __ATOMIC_ACQ_REL)) read_ring();
}

void LinkEndpoint::read_ring() {
  const LockGuard lock(receiving_);
  const TransientWindow window(memory_flags_ & KSQ_MC_TRANSIENT);
  RingRecord record;
  while (accepts_records() && iop_ringbuffer_read(&receive_, &record)) {
    deliver(record);
    iop_ringbuffer_release(&receive_);
  }
}

RingStatus LinkEndpoint::send(std::span<const PayloadPart> parts, u32 interface, u32 flags) {
  return write(transmit_, parts, interface, flags);
}
RingStatus LinkEndpoint::send_deferred(std::span<const PayloadPart> parts, u32 interface) {
  return write(deferred_, parts, interface, kRingWithoutDoorbell);
}

RingStatus LinkEndpoint::write(Ring& ring, std::span<const PayloadPart> parts, u32 interface, u32 flags) {
  RingBufferDoorbell::Reasons due;
  {
    const LockGuard lock(sending_);
    const TransientWindow window(memory_flags_ & KSQ_MC_TRANSIENT);
    ring.due = {};
    if (const RingStatus answer = iop_ringbuffer_write(&ring, parts, interface, flags, format_.tag);
        answer != RingStatus::written)
      return answer;
    due = ring.due;
  }
  send_doorbell(due);
  return RingStatus::written;
}

void LinkEndpoint::set_records_per_doorbell(u16 records) {
  flush();
  const LockGuard lock(sending_);
  transmit_.bell.coalesced = records;
}

void LinkEndpoint::flush() {
  RingBufferDoorbell::Reasons due{};
  {
    const LockGuard lock(sending_);
    due.new_records = transmit_.bell.flush();
  }
  send_doorbell(due);
}

void LinkEndpoint::send_doorbell(RingBufferDoorbell::Reasons reasons) {
  if (reasons.new_records) send_word(link_word(doorbell_command(), kLinkNewRecords));
  if (reasons.nearly_full) send_word(link_word(doorbell_command(), kLinkRingNearlyFull));
}

void LinkEndpoint::on_ring_corrupted(const char* source, u32 line) {
  KSQ_abort("ringbuffer abort at %s:%d", source, line);
}

void LinkEndpoint::send_word(LinkWord word) {
  {
    const LockGuard lock(words_lock_);
    if (pending_count_ == 0 && try_send_word(word.word)) return;
    store_pending_word(word);
  }
  if (_ksq_mbi_endpoint_is_started(handle_)) retry_reading();  // the endpoint may have been started meanwhile
}

// Stores a word until the endpoint is started. A doorbell is stored only once. If there are too many words, the oldest
// one is dropped.
void LinkEndpoint::store_pending_word(LinkWord word) {
  const auto pending = std::span(pending_words_).first(pending_count_);
  if (is_doorbell(word) && std::ranges::find(pending, word.word) != pending.end()) return;
  if (pending.size() == std::size(pending_words_)) {
    std::ranges::copy(pending.subspan(1), pending_words_);
    --pending_count_;
  }
  pending_words_[pending_count_++] = word.word;
}

bool LinkEndpoint::try_send_word(u64 word) const {
  const KSQ_status status = _ksq_mbi_endpoint_answer(handle_, word);
  if (status != KSQ_ST_NOT_READY) KSQ_require(status);
  return status == KSQ_ST_OK;
}

void LinkEndpoint::on_started() {
  if (__atomic_load_n(&pending_count_, __ATOMIC_RELAXED)) retry_reading();
}

void LinkEndpoint::send_pending_words() {
  if (__atomic_load_n(&pending_count_, __ATOMIC_RELAXED) == 0) return;
  const LockGuard lock(words_lock_);
  const auto pending = std::span(pending_words_).first(pending_count_);
  const auto rest = std::ranges::find_if_not(pending, [&](u64 word) { return try_send_word(word); });
  pending_count_ = static_cast<u32>(pending.end() - rest);
  std::copy(rest, pending.end(), pending_words_);
}

std::span<std::byte> LinkEndpoint::map(u64 address, u64 size) {
  void* memory;
  if (KSQ_mc_register_remote(address, size, &memory, &cookie_, memory_flags_) != KSQ_ST_OK) {
    cookie_ = nullptr;
    return {};
  }
  KSQ_require(KSQ_mc_assume(cookie_));
  return {static_cast<std::byte*>(memory), size};
}

void LinkEndpoint::release_ring_memory() {
  {
    const LockGuard lock(words_lock_);
    pending_count_ = 0;  // the stored words refer to the memory that is dropped here
  }
  const LockGuard receiving(receiving_), sending(sending_);
  transmit_ = {};
  deferred_ = {};
  receive_ = {};
  if (!cookie_) return;
  KSQ_require(KSQ_mc_release(cookie_, true));
  KSQ_require(KSQ_mc_destroy(std::exchange(cookie_, nullptr)));
}

void LinkEndpoint::set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) {
  const bool is_kept = command == kLinkHistoryRing;
  if (is_kept && !config.owns_ring_memory()) return;
  const bool owner_writes = command == kLinkRingFromOwner || is_kept;
  const bool transmits = owner_writes == config.owns_ring_memory();
  const LockGuard lock(transmits ? sending_ : receiving_);
  Ring& written = is_kept ? deferred_ : transmit_;
  Ring& ring = transmits ? written : receive_;
  const TransientWindow window(memory_flags_ & KSQ_MC_TRANSIENT);
  ring.endpoint = this;
  iop_ringbuffer_init(&ring, &ring, memory.data(), static_cast<u32>(memory.size()), &kRingCallbacks,
                      initialize, format_.layout, format_.geometry);
  ring.has_empty_records = format_.has_empty_records;
  ring.bell = RingBufferDoorbell(is_kept ? static_cast<u32>(u64{ring.data_size} * full_percent / 100)
                                         : ring.data_size / 2);
}
