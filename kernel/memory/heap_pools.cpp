#include "kernel/memory/heap_pools.h"

#include "kernel/crash.h"
#include "kernel/image/link.h"
#include "kernel/image/patches.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"

// The loader may write this variable before the image starts. It is therefore outside the zero-fill section, which is
// cleared at the start.
[[gnu::weak, gnu::section(".data")]] constinit LocalBootConfiguration _ksq_local_boot_config{};

u64 map_heap_pool(u64 physical, u64 size) {
  KSQ_vm_allocate_virtual_space(KSQ_VM_HEAP, kPageSize);
  return _ksq_vm_map_in_region(KSQ_VM_HEAP, physical, size, kDataMappingFlags);
}

namespace {
struct Pool {
  u64 base, size;
};

// Moves a pool into the heap's address region. A pool that cannot be mapped there keeps its address.
void move_to_heap_region(Pool& pool) {
  if (pool.base % 64 || pool.size % 64) KSQ_abort("!ASLRHeapAlign");
  const u64 physical = KSQ_vm_virt_to_phys(reinterpret_cast<const void*>(pool.base));
  const u64 moved = physical == kNotMapped ? 0 : map_heap_pool(physical, pool.size);
  if (!moved) return;
  const u64 first =
      round_up(pool.base, kPageSize) / kPageSize;  // the partial pages at both ends may contain other data
  const u64 end = (pool.base + pool.size) / kPageSize;
  if (first < end) ignore(KSQ_mmu_unmap(VirtualPage{first}, end - first));
  pool.base = moved;
}
}  // namespace

void add_boot_pools(KSQHeap& heap) {
  const LocalBootConfiguration& boot = _ksq_local_boot_config;
  Pool pools[] = {{link_symbol_value(__ksq_heap_start),
                   link_symbol_value(__ksq_heap_end) - link_symbol_value(__ksq_heap_start)},
                  {boot.heap_base, boot.heap_size}};
  if (boot.random_pages) {
    const u64 pages = __ksq_patch__ksq_stack_guard.value % boot.random_pages;
    if (pages) KSQ_vm_allocate_virtual_space(KSQ_VM_HEAP, pages * kPageSize);
    for (Pool& pool : pools)
      if (pool.size) move_to_heap_region(pool);
  }
  for (const Pool& pool : pools) ignore(heap.addToPool(pool.base, pool.size));
}
