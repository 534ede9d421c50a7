#include "neural/framework/buffers/buffer.h"

#include "kernel/core/interrupts.h"
#include "kernel/memory/cache.h"
#include "neural/framework/objects/logger.h"

void CBuffer::Assign(u64 own_tag, const PlaneLayout& own_layout, std::span<const u64> addresses) {
  ZQM_ASSERT(own_layout.planes <= std::size(planes));
  tag = own_tag;
  layout = own_layout;
  for (u32 i = 0; i < std::size(planes); ++i) planes[i] = {i < layout.planes ? addresses[i] : 0, 0};
  Renew();
}

void CBuffer::Renew() {
  is_dirty = false;
  is_fresh_ = true;
}

void CBuffer::PayloadSet(u32 size) {
  for (Plane& plane : planes) plane.payload = size;
}

void CBuffer::Activate() {
  const UnmeasuredInterruptGuard alone;
  if (std::exchange(is_fresh_, false)) PayloadSet(0);
}

void CBuffer::WriteBack() {
  for (const Plane& plane : planes)
    if (is_cached && plane.address) KSQ_cache_clean(reinterpret_cast<void*>(plane.address), plane.payload);
  is_dirty = false;
}

bool CBuffer::Wire() {
  for (u32 i = 0; i < layout.planes; ++i)
    if (!memory_[i].emplace(planes[i].address, layout.capacities[i])) {
      Unwire();
      return false;
    }
  return true;
}
void CBuffer::Unwire() {
  for (auto& memory : memory_) memory.reset();
}
