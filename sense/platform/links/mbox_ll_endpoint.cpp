#include "sense/platform/links/mbox_ll_endpoint.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/crash.h"
#include "sense/platform/timebase.h"

namespace {
using ull = unsigned long long;

void mbox_ll_mc_assume_subrange(void* context, u32 offset, u32 size) {
  const SharedRing& ring = *static_cast<SharedRing*>(context);
  if (const KSQ_status status = KSQ_mc_assume_subrange(ring.pool->cookie, ring.offset + offset, size))
    KSQ_abort("[mbox ll]: mc assume subrange err [ctxt=%p; st=%x]", context, status);
}

void mbox_ll_mc_release_subrange(void* context, u32 offset, u32 size) {
  const SharedRing& ring = *static_cast<SharedRing*>(context);
  if (const KSQ_status status = KSQ_mc_release_subrange(ring.pool->cookie, ring.offset + offset, size))
    KSQ_abort("[mbox ll]: mc release subrange err [ctxt=%p; st=%x]", context, status);
}

// While the ring contains records, the other side continues reading without a notification.
void mbox_ll_endpt_signal(void* context, const RingWrite& write) {
  if (write.was_empty()) static_cast<SharedRing*>(context)->endpoint->signal();
}

constexpr iop_ringbuffer_callbacks iop_ringbuffer_ops = {
    .invalidate = mbox_ll_mc_assume_subrange,
    .clean = mbox_ll_mc_release_subrange,
    .notify = mbox_ll_endpt_signal,
    .abort =
        [](void* context, const char* source, u32 line) {
          const SharedRing& ring = *static_cast<SharedRing*>(context);
          ring.endpoint->on_ring_corrupted(ring, source, line);
        },
};

// The other side clears its memory when it restarts. Only the beginning of a ring shows this reliably: if this side is
// using the ring at that moment, it still writes its index afterwards.
bool is_cleared(const SharedRing& ring) {
  u64 size_and_format;
  std::memcpy(&size_and_format, ring.base, sizeof size_and_format);
  return !size_and_format;
}
}  // namespace

void SharedRingMemory::map_memory(u64 physical, u64 size) {
  if (!memory.empty()) return;
  void* address;
  KSQ_status status = KSQ_mc_register_remote(physical, size, &address, &cookie, 0);
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: register dflt remote err [rbfrd=0x%llx; st=0x%x]", ull{physical}, status);
  status = KSQ_mc_assume(cookie);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: mc assume err [ctxt=%p; st=%x]", address, status);
  memory = {static_cast<std::byte*>(address), size};
}

// Handles an invalid ring. If the other side was restarted, the link begins again; otherwise the image stops.
void mbox_ll_endpoint::on_ring_corrupted(const SharedRing& ring, const char* source, u32 line) {
  if (is_cleared(ring)) {
    mbox_ll_restart();
    return;
  }
  KSQ_abort("[mbox ll]: ring err [ctxt=%p; %s:%u]", static_cast<const void*>(&ring), source, line);
}

void mbox_ll_endpoint::release_ring_memory() {
  {
    const LockGuard guard(sending_);
    transmit_ = {};
    receive_ = {};
    flags_.transmits = flags_.receives = 0;
  }
  config_.on_closed(number);
}

void mbox_ll_endpoint::send_word(LinkWord word) {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(handle, word.word, KSQ_WAIT_FOREVER);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: bev iop go xfer err [ep=%u; st=%x]", handle, status);
}

void mbox_ll_endpoint::read_pending_words() {
  for (LinkWord word;;) {
    const KSQ_status status = KSQ_mbi_endpoint_receive_msg(handle, &word.word, 0);
    if (status == KSQ_ST_EMPTY) return;
    if (status != KSQ_ST_OK)
      KSQ_abort("[mbox ll]: rx thrd rcv err [ep=%u; msg=%llx; st=%x]", handle, ull{word.word}, status);
    ++log_.words;
    log_.last_word = microseconds_now();
    const bool may_read = flags_.client_ready && (is_open() || state() == waiting_for_owner);
    const bool is_bell = word.command == kLinkNotifyClient;
    if (is_bell && may_read)
      read_ring();
    else if (is_bell && state() < waiting_for_client)
      continue;  // the other side sent this word before it noticed that the link restarts
    else if (!receive(word))
      stop_on_invalid_word(word);
  }
}

void mbox_ll_endpoint::signal() {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(handle, link_word(kLinkNotifyOwner).word, 0);
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: endpt singal err [ctxt=%p; st=%x]", static_cast<void*>(this), status);
}

void mbox_ll_endpoint::read_ring() {
  for (RingRecord record; iop_ringbuffer_read(&receive_, &record); iop_ringbuffer_release(&receive_)) {
    ++log_.received;
    const bool has_tag = record.tag == kHubTag, is_ours = config_.endpoint_of(record.interface) == number;
    if (has_tag && is_ours) {
      config_.receive(record.interface, record.payload);
      continue;
    }
    ++(has_tag ? log_.wrong_endpoints : log_.wrong_tags);
    ++mbox_ll_link_errors.dropped;
  }
}

MboxSendResult mbox_ll_endpoint::send(u32 interface, std::span<const PayloadPart> parts) {
  const LockGuard guard(sending_);
  const bool was_open = is_open();  // stored, since a restart during the write closes the endpoint
  const RingStatus answer =
      was_open ? iop_ringbuffer_write(&transmit_, parts, interface, 0) : RingStatus::corrupted;
  if (answer == RingStatus::corrupted) {
    if (was_open && store_record(interface, parts)) return kMboxSent;
    ++log_.refused;
    ++mbox_ll_link_errors.refused;
    return kMboxNotRunning;
  }
  log_.last_sent = microseconds_now();
  if (answer == RingStatus::written) {
    ++log_.sent;
    return kMboxSent;
  }
  ++log_.without_space;
  ++mbox_ll_link_errors.without_space;
  return kMboxNoSpace;
}

bool mbox_ll_endpoint::has_usable_rings() {
  const LockGuard guard(sending_);
  if (!is_open()) return false;
  mbox_ll_mc_assume_subrange(&transmit_, 0, transmit_.data);
  if (!is_cleared(transmit_)) return true;
  mbox_ll_restart();
  return false;
}

bool mbox_ll_endpoint::store_record(u32 interface, std::span<const PayloadPart> parts) {
  u64 length = 0;
  for (const PayloadPart part : parts) length += part.size();
  if (length > sizeof stored_record_.bytes || config_.repeats_settings(interface)) return false;
  stored_record_.interface = interface;
  stored_record_.length = static_cast<u32>(length);
  std::byte* to = stored_record_.bytes;
  for (const PayloadPart part : parts) to = std::ranges::copy(part, to).out;
  return true;
}

void mbox_ll_endpoint::write_record_kept_during_restart() {
  const LockGuard guard(sending_);
  const PayloadPart record(stored_record_.bytes, std::exchange(stored_record_.length, 0));
  if (record.empty()) return;
  const RingStatus answer = iop_ringbuffer_write(&transmit_, {&record, 1}, stored_record_.interface, 0);
  ++(answer == RingStatus::written ? log_.sent : log_.refused);
}

void mbox_ll_endpoint::on_opened() {
  write_record_kept_during_restart();
  config_.on_opened(number);
}

// The other side must follow the order of the protocol; other words stop the image.
void mbox_ll_endpoint::stop_on_invalid_word(LinkWord word) const {
  const void* const self = this;
  switch (state()) {
    case waiting_for_memory: KSQ_abort("[mbox ll]: mem pool err[epd=%p; cmd=%llx]", self, ull{word.word});
    case waiting_for_rings:
      KSQ_abort("[mbox ll]: reg msg err [epd=%p; cmd=%llx; flag=%x]", self, ull{word.word}, flags_.word);
    case waiting_until_ready:
      KSQ_abort("[mbox ll]: wait client rdy err [epd=%p; cmd=%llx]", self, ull{word.word});
    case waiting_for_owner: KSQ_abort("[mbox ll]: bev rdy msg err [epd=%p; cmd=%llx]", self, ull{word.word});
    default: KSQ_abort("[mbox ll]: bev tx ne msg err [epd=%p; cmd=%llx]", self, ull{word.word});
  }
}

std::span<std::byte> mbox_ll_endpoint::map(u64 address, u64 size) {
  pool_.map_memory(address, size);
  return pool_.memory;
}

void mbox_ll_endpoint::set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) {
  if (command == kLinkHistoryRing) return;
  const bool transmits = command == kLinkRingToOwner;
  if (transmits)
    flags_.transmits = 1;
  else
    flags_.receives = 1;
  SharedRing& ring = transmits ? transmit_ : receive_;
  ring.pool = &pool_;
  ring.endpoint = this;
  ring.offset = static_cast<u64>(memory.data() - pool_.memory.data());
  iop_ringbuffer_init(&ring, &ring, memory.data(), static_cast<u32>(memory.size()), &iop_ringbuffer_ops,
                      initialize);
}
