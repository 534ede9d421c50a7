#include "kernel/memory/malloc.h"

#include <cstring>

#include "kernel/assert.h"
#include "kernel/boot/link.h"
#include "kernel/memory/heap_pools.h"
#include "kernel/threads/lock.h"

KSQHeap* gMemoryAllocator;

namespace {
constinit KSQHeap heap;
constinit _ksq_lock heap_lock;  // guards the allocator and every block

// A thread that holds the lock may allocate again.
class HeapLock {
 public:
  HeapLock() : lock_status_(KSQ_lock_lock(&heap_lock)) {
    KSQ_CHECK(!KSQ_ST_IS_ERROR(lock_status_), "!KSQ_ST_IS_ERROR(lock_status)", lock_status_, 0);
  }
  ~HeapLock() { _ksq_lock_unlock_token(&heap_lock, lock_status_); }
  HeapLock(const HeapLock&) = delete;

 private:
  KSQ_status lock_status_;
};

[[gnu::cold, gnu::noinline]] void create_allocator() {
  gMemoryAllocator = &heap;
  if constexpr (!kDebug) return add_boot_pools(heap);
  ignore(heap.addToPool(link_value(__ksq_heap_start), __ksq_heap_end - __ksq_heap_start));
  KSQ_ASSERT(KSQ_heap_size() >= KSQHeap::kMinPoolBlockSize, "KSQ_heap_size() >= KSQHeap::kMinPoolBlockSize",
             KSQ_heap_size(), KSQHeap::kMinPoolBlockSize);
}

KSQHeap& allocator() {
  if (!gMemoryAllocator) [[unlikely]]
    create_allocator();
  return heap;
}
}  // namespace

extern "C" void* malloc(std::size_t size) {
  const HeapLock lock;
  return allocator().allocateBlock(size);
}

extern "C" void* calloc(std::size_t count, std::size_t size) {
  std::size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = malloc(bytes);
  if (block) std::memset(block, 0, bytes);
  return block;
}

extern "C" void* realloc(void* address, std::size_t size) {
  if (!address) return malloc(size);
  const HeapLock lock;
  return allocator().resizeBlock(address, size);
}

extern "C" void* aligned_alloc(std::size_t alignment, std::size_t size) {
  const HeapLock lock;
  return allocator().allocateAlignedBlock(alignment, size);
}

extern "C" void free(void* address) {
  if (!address) return;
  const HeapLock lock;
  heap.releaseBlock(KSQHeap::originalBlock(address));
}

KSQ_status KSQ_heap_add_pool(u64 base, u64 size) {
  const HeapLock lock;
  KSQ_ASSERT(gMemoryAllocator != nullptr, "gMemoryAllocator != 0");
  return allocator().addToPool(base, size);
}

KSQ_status _ksq_heap_add_physical_pool(u64 physical, u64 size) {
  if (physical == 0 || size == 0) return KSQ_ST_INVALID;
  const u64 pool = map_heap_pool(physical, size);
  KSQ_CHECK(pool != 0, "heap != NULL");
  return KSQ_heap_add_pool(pool, size);
}

u64 KSQ_heap_free() {
  const HeapLock lock;
  return heap.freePoolBytes();
}

u64 KSQ_heap_size() {
  const HeapLock lock;
  return heap.totalBytes();
}
