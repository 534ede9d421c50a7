#include "dmashim/host_memory.h"

#include "common/memory_view.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"

bool HostMemory::set_page(u32 page) { return set(page_, page); }
bool HostMemory::set_unit_count(u32 count) { return count <= max_units_ && set(count_, count); }

bool HostMemory::set(u32& half, u32 value) {
  if (half) return false;
  half = value;
  if (!page_ || !count_) return true;
  constexpr u64 kHostPageSize = 4096;
  mapped_ = reinterpret_cast<u8*>(KSQ_vm_map_memory(page_ * kHostPageSize, u64{count_} * unit_));
  if (!mapped_) half = 0;
  if (mapped_ && mapping_ == Mapping::invalidate_cached_lines)
    KSQ_cache_clean_invalidate(mapped_, bytes().size());
  return mapped_;
}

bool HostMemory::read(void* record, u64 size) const {
  if (bytes().size() < size) return false;
  KSQ_cache_clean_invalidate(mapped_, size);
  MemoryView(mapped_, size).read(0, record, size);
  return true;
}
