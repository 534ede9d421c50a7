#include "hub/framework/endpoints/peer_buffer.h"

#include <utility>

#include "kernel/assert.h"
#include "kernel/memory/page.h"

bool PeerBuffer::map(u64 address, u32 size, u32 flags) {
  void* memory;
  KSQ_mc_cookie cookie;
  const u64 pages = round_up(size, kPageSize);
  if (!size || KSQ_mc_register_remote(address, pages, &memory, &cookie, flags) != KSQ_ST_OK) return false;
  cookie_ = cookie;
  KSQ_require(KSQ_mc_assume(cookie_));
  bytes = {static_cast<std::byte*>(memory), size};
  return true;
}

void PeerBuffer::give_back() {
  if (!cookie_) return;
  KSQ_require(KSQ_mc_release(cookie_, true));
  KSQ_require(KSQ_mc_destroy(std::exchange(cookie_, nullptr)));
  bytes = {};
}
