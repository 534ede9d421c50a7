#include "sense/platform/links/mbox_ll_endpoint.h"

#include "kernel/host/crashlog.h"

namespace {
using ull = unsigned long long;

SharedRing find_ring(const SharedPool& pool, LinkWord word) {
  SharedRing found;
  found.offset = word.ring_offset * LinkWord::kUnit;
  found.ring = reinterpret_cast<LinkRing*>(static_cast<u8*>(pool.memory) + found.offset);
  KSQ_status status = KSQ_mc_assume_subrange(pool.cookie, found.offset, sizeof(LinkRing));
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: mc assume subrange err [ctxt=%p; st=%x]", static_cast<void*>(found.ring), status);
  found.read = found.ring->read;
  status = KSQ_mc_release_subrange(pool.cookie, found.offset, word.ring_size * LinkWord::kUnit);
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: mc release subrange err [ctxt=%p; st=%x]", static_cast<void*>(found.ring), status);
  return found;
}
}  // namespace

void SharedPool::take(u64 physical, u64 size) {
  if (memory) return;
  KSQ_status status = KSQ_mc_register_remote(physical, size, &memory, &cookie, 0);
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: register dflt remote err [rbfrd=0x%llx; st=0x%x]", ull{physical}, status);
  status = KSQ_mc_assume(cookie);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: mc assume err [ctxt=%p; st=%x]", memory, status);
}

void mbox_ll_endpoint::go() const { say(kLinkGo); }

void mbox_ll_endpoint::say(LinkCommand command) const {
  LinkWord word;
  word.command = command;
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(handle, word.word, KSQ_WAIT_FOREVER);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: bev iop go xfer err [ep=%u; st=%x]", handle, status);
}

void mbox_ll_endpoint::receive_all() {
  for (LinkWord word;;) {
    const KSQ_status status = KSQ_mbi_endpoint_receive_msg(handle, &word.word, 0);
    if (status == KSQ_ST_EMPTY) return;
    if (status != KSQ_ST_OK)
      KSQ_abort("[mbox ll]: rx thrd rcv err [ep=%u; msg=%llx; st=%x]", handle, ull{word.word}, status);
    receive(word);
  }
}

void mbox_ll_endpoint::client_is_ready() {
  flags_.client_ready = 1;
  if (state_ != waits_for_client && state_ != has_rings) return;
  say(kLinkClientReady);
  if (state_ == waits_for_client) state_ = running;
}

// The other side keeps to the order of the steps: whatever else it says stops the image.
void mbox_ll_endpoint::receive(LinkWord word) {
  void* const self = this;
  switch (state_) {
    case waits_for_pool: return receive_pool(word);
    case waits_for_rings: return receive_ring(word);
    case waits_for_client:
      KSQ_abort("[mbox ll]: wait client rdy err [epd=%p; cmd=%llx]", self, ull{word.word});
    case has_rings: return receive_set_up(word);
    case running: KSQ_abort("[mbox ll]: bev tx ne msg err [epd=%p; cmd=%llx]", self, ull{word.word});
  }
}

void mbox_ll_endpoint::receive_pool(LinkWord word) {
  switch (word.command) {
    case kLinkMemorySize: pool_size_ = word.value * LinkWord::kUnit; break;
    case kLinkMemoryAddress: pool_address_ = word.value; break;
    default: KSQ_abort("[mbox ll]: mem pool err[epd=%p; cmd=%llx]", static_cast<void*>(this), ull{word.word});
  }
  if (!pool_size_ || !pool_address_) return;
  pool_.take(pool_address_, pool_size_);
  state_ = waits_for_rings;
}

void mbox_ll_endpoint::receive_ring(LinkWord word) {
  if (word.command == kLinkOwnerReads && !flags_.transmits) {
    transmit_ = find_ring(pool_, word);
    flags_.transmits = 1;
  } else if (word.command == kLinkOwnerWrites && !flags_.receives) {
    receive_ = find_ring(pool_, word);
    flags_.receives = 1;
  } else {
    KSQ_abort("[mbox ll]: reg msg err [epd=%p; cmd=%llx; flag=%x]", static_cast<void*>(this), ull{word.word},
              flags_.word);
  }
  if (!flags_.transmits || !flags_.receives) return;
  if (flags_.client_ready) say(kLinkClientReady);
  state_ = has_rings;
}

void mbox_ll_endpoint::receive_set_up(LinkWord word) {
  if (word.command != kLinkSetUp)
    KSQ_abort("[mbox ll]: bev rdy msg err [epd=%p; cmd=%llx]", static_cast<void*>(this), ull{word.word});
  state_ = flags_.client_ready ? running : waits_for_client;
}
