#include "gpu/memory/host_memory.h"

#include "gpu/memory/host_pages.h"
#include "gpu/startup/init_data.h"
#include "kernel/host/crashlog.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"

namespace {
HostPages pages;

constexpr u64 start_of(const GpuMemory& memory) { return memory.address & -kGpuPageSize; }
constexpr u64 size_of(const GpuMemory& memory) { return memory.pages * kGpuPageSize; }

void unmap(const GpuMemory& memory) {
  pages.remove(start_of(memory), size_of(memory));
  const KSQ_status status = KSQ_mmu_unmap(virtual_page(start_of(memory)), size_of(memory) / kPageSize);
  if (status != KSQ_ST_OK)
    KSQ_abort("Unable to unmap VA_%lX num_pages:%u, status:0x%X", start_of(memory), memory.pages, status);
}
}  // namespace

bool is_host_memory(u64 address, u64 size) { return pages.has(address, size); }

void kpqMapMemory(const GpuMemory& memory) {
  const u64 address = start_of(memory), size = size_of(memory);
  const u64 physical = (u64{memory.physical_page} << 12) & -kGpuPageSize;
  const bool cacheable = memory.flags & GpuMemory::kCacheable;
  const KSQ_status status = KSQ_mmu_map(physical_page(physical), virtual_page(address), size / kPageSize,
                                        cacheable ? kMapData : kMapUncached);
  if (status != KSQ_ST_OK)
    KSQ_abort("Unable to map VA_%lX to PA_%llX num_pages:%u $:%u, status:0x%X", address,
              static_cast<unsigned long long>(physical), memory.pages, cacheable, status);
  if (cacheable) KSQ_dcache_invalidate(reinterpret_cast<const void*>(address), size);
  pages.add(address, size);
}

void kpqServiceMapRequests() {
  GpuMapRing* const control = host_record(kpqMapRequestBlock->ring);
  const GpuMemory* const entries = host_record(kpqMapRequestBlock->entries, kGpuMapRingEntries);
  if (!control || !entries) return;
  volatile GpuMapRing& ring = *control;
  while (ring.read != ring.write % kGpuMapRingEntries) {
    const GpuMemory memory = entries[ring.read % kGpuMapRingEntries];
    memory.flags& GpuMemory::kMap ? kpqMapMemory(memory) : unmap(memory);
    ring.read = (ring.read + 1) % kGpuMapRingEntries;
  }
}
