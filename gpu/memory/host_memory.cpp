#include "gpu/memory/host_memory.h"

#include "gpu/memory/host_pages.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/pages.h"
#include "kernel/memory/order.h"
#include "kernel/scheduler/lock.h"

namespace {
HostPages pages;

constexpr u64 start_of(const GpuMemoryMapping& memory) { return memory.address & -kGpuPageSize; }
constexpr u64 size_of(const GpuMemoryMapping& memory) { return memory.pages * kGpuPageSize; }

// Removes the pages from the list first, since threads that preempt this one must not use pages that are no longer
// mapped.
void unmap(const GpuMemoryMapping& memory) {
  pages.remove(start_of(memory), size_of(memory));
  unmap_pages(start_of(memory), size_of(memory));
}
}  // namespace

bool is_host_memory(u64 address, u64 size) { return pages.contains(address, size); }

void kpqMapMemory(const GpuMemoryMapping& memory) {
  const u64 physical = (u64{memory.physical_page} << 12) & -kGpuPageSize;
  map_pages(start_of(memory), physical, size_of(memory), memory.flags & GpuMemoryMapping::kCacheableFlag);
  pages.add(start_of(memory), size_of(memory));
}

namespace {
[[gnu::noinline]] void handle_map_requests(volatile GpuMemoryMapRing& ring, const GpuMemoryMapping* entries) {
  // The recovery thread and the background thread may both call this function at the same time.
  static _ksq_lock lock;
  const LockGuard guard(lock);
  while (ring.read != ring.write % kGpuMemoryMapRingEntryCount) {
    memory_barrier();  // the core must not read the entry before the index
    const GpuMemoryMapping memory = entries[ring.read % kGpuMemoryMapRingEntryCount];
    if (!is_firmware_address(start_of(memory))) {
      if (memory.flags & GpuMemoryMapping::kMappedFlag)
        kpqMapMemory(memory);
      else
        unmap(memory);
    }
    ring.read = (ring.read + 1) % kGpuMemoryMapRingEntryCount;
  }
}
}  // namespace

void kpqServiceMapRequests() {
  volatile GpuMemoryMapRing* const ring = kpqShared.map_requests;
  if (ring && ring->read != ring->write % kGpuMemoryMapRingEntryCount)
    handle_map_requests(*ring, kpqShared.mapped_memory);
}
