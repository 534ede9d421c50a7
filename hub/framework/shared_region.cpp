#include "hub/framework/shared_region.h"

#include "kernel/assert.h"
#include "kernel/memory/page.h"

bool HMX_shared_region_map(SharedRegion& region, u64 address, u32 size, u32 flags) {
  void* memory;
  KSQ_mc_cookie cookie;
  const u64 pages = round_up(size, kPageSize);
  if (!size || KSQ_mc_register_remote(address, pages, &memory, &cookie, flags) != KSQ_ST_OK) return false;
  region = {cookie, static_cast<std::byte*>(memory), size};
  return true;
}

void HMX_shared_region_release(SharedRegion& region) {
  if (region.cookie) KSQ_require(KSQ_mc_destroy(region.cookie));
  region = {};
}
