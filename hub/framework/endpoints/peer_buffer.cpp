#include "hub/framework/endpoints/peer_buffer.h"

#include "kernel/assert.h"

bool PeerBuffer::map(u64 address, u32 size, u32 flags) {
  if (!HMX_shared_region_map(region_, address, size, flags)) return false;
  KSQ_require(KSQ_mc_assume(region_.cookie));
  return true;
}

void PeerBuffer::release_memory() {
  if (!region_.cookie) return;
  KSQ_require(KSQ_mc_release(region_.cookie, true));
  HMX_shared_region_release(region_);
}
