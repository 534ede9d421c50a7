#include "sense/platform/links/mbox_ll_endpoint.h"

#include "kernel/host/crashlog.h"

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

constexpr iop_ringbuffer_callbacks iop_ringbuffer_ops = {
    .invalidate = mbox_ll_mc_assume_subrange,
    .clean = mbox_ll_mc_release_subrange,
    .abort = [](void* context, const char* source,
                u32 line) { KSQ_abort("[mbox ll]: ring err [ctxt=%p; %s:%u]", context, source, line); },
};
}  // namespace

void SharedPool::take(u64 physical, u64 size) {
  if (!memory.empty()) return;
  void* address;
  KSQ_status status = KSQ_mc_register_remote(physical, size, &address, &cookie, 0);
  if (status != KSQ_ST_OK)
    KSQ_abort("[mbox ll]: register dflt remote err [rbfrd=0x%llx; st=0x%x]", ull{physical}, status);
  status = KSQ_mc_assume(cookie);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: mc assume err [ctxt=%p; st=%x]", address, status);
  memory = {static_cast<std::byte*>(address), size};
}

void mbox_ll_endpoint::say(LinkWord word) {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(handle, word.word, KSQ_WAIT_FOREVER);
  if (status != KSQ_ST_OK) KSQ_abort("[mbox ll]: bev iop go xfer err [ep=%u; st=%x]", handle, status);
}

void mbox_ll_endpoint::receive_all() {
  for (LinkWord word;;) {
    const KSQ_status status = KSQ_mbi_endpoint_receive_msg(handle, &word.word, 0);
    if (status == KSQ_ST_EMPTY) return;
    if (status != KSQ_ST_OK)
      KSQ_abort("[mbox ll]: rx thrd rcv err [ep=%u; msg=%llx; st=%x]", handle, ull{word.word}, status);
    if (!receive(word)) refuse(word);
  }
}

// The other side keeps to the order of the steps: whatever else it says stops the image.
void mbox_ll_endpoint::refuse(LinkWord word) const {
  const void* const self = this;
  switch (state()) {
    case waits_for_memory: KSQ_abort("[mbox ll]: mem pool err[epd=%p; cmd=%llx]", self, ull{word.word});
    case waits_for_rings:
      KSQ_abort("[mbox ll]: reg msg err [epd=%p; cmd=%llx; flag=%x]", self, ull{word.word}, flags_.word);
    case waits_for_user: KSQ_abort("[mbox ll]: wait client rdy err [epd=%p; cmd=%llx]", self, ull{word.word});
    case waits_for_owner: KSQ_abort("[mbox ll]: bev rdy msg err [epd=%p; cmd=%llx]", self, ull{word.word});
    default: KSQ_abort("[mbox ll]: bev tx ne msg err [epd=%p; cmd=%llx]", self, ull{word.word});
  }
}

std::span<std::byte> mbox_ll_endpoint::map(u64 address, u64 size) {
  pool_.take(address, size);
  return pool_.memory;
}

void mbox_ll_endpoint::set_up_ring(LinkCommand which, std::span<std::byte> memory, bool initialize) {
  if (which == kLinkOwnerKeeps) return;
  const bool transmits = which == kLinkOwnerReads;
  transmits ? flags_.transmits = 1 : flags_.receives = 1;
  SharedRing& ring = transmits ? transmit_ : receive_;
  ring.pool = &pool_;
  ring.offset = static_cast<u64>(memory.data() - pool_.memory.data());
  iop_ringbuffer_init(&ring, &ring, memory.data(), static_cast<u32>(memory.size()), &iop_ringbuffer_ops,
                      initialize);
}
