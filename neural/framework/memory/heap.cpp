#include "neural/framework/memory/heap.h"

#include <new>

#include "kernel/boot/link.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mmu.h"
#include "kernel/threads/lock.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/memory/memory_layout.h"

namespace {
_ksq_lock heap_lock;
constinit KSQHeap heap;
u64 own_end, extra, extra_end;  // what it consists of, the first behind the image

bool is_from_here(const void* block) {
  const u64 address = reinterpret_cast<u64>(block);
  return (address >= link_value(__ksq_data_end) && address < own_end) ||
         (address >= extra && address < extra_end);
}
}  // namespace

void framework_heap_init() {
  const u64 start = link_value(__ksq_data_end), end = sys_shared_base / kPageSize * kPageSize;
  KSQ_require(KSQ_mmu_map(physical_page(start), virtual_page(start), (end - start) / kPageSize, kMapData));
  KSQ_require(heap.addToPool(start, end - start));
  own_end = end;
}

void framework_heap_add(u64 address, u64 size) {
  if (!keep_host_memory(address, size, kMapData))
    KSQ_abort("no memory for the heap: %zx", std::size_t{address});
  const LockGuard guard(heap_lock);
  KSQ_require(heap.addToPool(address, size));
  extra = address;
  extra_end = address + size;
}

u64 framework_heap_size() { return heap.totalBytes(); }
u64 framework_heap_free() { return heap.freePoolBytes(); }

void* operator new(std::size_t size) {
  {
    const LockGuard guard(heap_lock);
    if (void* const block = heap.allocateBlock(size)) return block;
  }
  void* const block = malloc(size);
  if (!block) KSQ_abort("CXXnew:%zu", size);
  return block;
}
void* operator new[](std::size_t size) { return operator new(size); }

void operator delete(void* block) noexcept {
  if (!is_from_here(block)) return free(block);
  const LockGuard guard(heap_lock);
  heap.releaseBlock(block);
}
void operator delete(void* block, std::size_t) noexcept { operator delete(block); }
void operator delete[](void* block) noexcept { operator delete(block); }
void operator delete[](void* block, std::size_t) noexcept { operator delete(block); }
