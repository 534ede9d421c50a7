// Memory of another processor that is mapped into this image.
#pragma once
#include "kernel/memory/mc.h"

struct SharedRegion {
  KSQ_mc_cookie cookie = nullptr;
  std::byte* memory = nullptr;
  u64 size = 0;
};

[[nodiscard]] bool HMX_shared_region_map(SharedRegion& region, u64 address, u32 size, u32 flags = 0);
void HMX_shared_region_release(SharedRegion& region);  // has no effect if the region is not mapped
