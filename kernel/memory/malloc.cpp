#include "kernel/memory/malloc.h"

#include <cstring>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/image/link.h"
#include "kernel/memory/heap_pools.h"
#include "kernel/scheduler/lock.h"
#include "kernel/scheduler/scheduler.h"

KSQHeap* gMemoryAllocator;

namespace {
struct {
  _ksq_lock lock;  // protects `heap` and the headers of its blocks
  KSQHeap heap;
} constinit state;

// A recursive lock. The usual case, in which no other thread holds it, needs no function call.
class HeapLock {
 public:
  HeapLock() {
    if constexpr (kDebug) check_may_block();
    u64 word = 0;
    if (KSQ_arch_in_thread_context() && state.lock.compare_exchange(word, self_)) [[likely]]
      return;
    lock_status_ = KSQ_lock_lock(&state.lock);
    KSQ_CHECK(!KSQ_ST_IS_ERROR(lock_status_), "!KSQ_ST_IS_ERROR(lock_status)", lock_status_, 0);
  }
  ~HeapLock() {
    u64 word = self_;
    if (lock_status_ != KSQ_ST_OK || state.lock.compare_exchange(word, 0)) [[likely]]
      return;
    ignore(KSQ_lock_unlock(&state.lock));
  }
  HeapLock(const HeapLock&) = delete;

 private:
  const u64 self_ = reinterpret_cast<u64>(_ksq_current_threads[0]);
  KSQ_status lock_status_ = KSQ_ST_OK;
};

[[gnu::cold, gnu::noinline]] void create_allocator() {
  gMemoryAllocator = &state.heap;
  if constexpr (!kDebug) return add_boot_pools(state.heap);
  ignore(state.heap.addToPool(link_symbol_value(__ksq_heap_start), __ksq_heap_end - __ksq_heap_start));
  KSQ_ASSERT(KSQ_heap_size() >= KSQHeap::kMinPoolBlockSize, "KSQ_heap_size() >= KSQHeap::kMinPoolBlockSize",
             KSQ_heap_size(), KSQHeap::kMinPoolBlockSize);
}

KSQHeap& allocator() {
  if (!gMemoryAllocator) [[unlikely]]
    create_allocator();
  return state.heap;
}
}  // namespace

extern "C" void* malloc(std::size_t size) noexcept {
  const HeapLock lock;
  return allocator().allocateBlock(size);
}

extern "C" void* calloc(std::size_t count, std::size_t size) noexcept {
  std::size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = malloc(bytes);
  if (block) std::memset(block, 0, bytes);
  return block;
}

extern "C" void* realloc(void* address, std::size_t size) noexcept {
  if (!address) return malloc(size);
  const HeapLock lock;
  return allocator().resize_block(address, size);
}

extern "C" void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept {
  const HeapLock lock;
  return allocator().allocate_aligned_block(alignment, size);
}

void* _ksq_allocate_pages(u64 size) {
  const HeapLock lock;
  return allocator().allocate_pages(size);
}

namespace {
// Releases the block if the lock is free and this takes few steps. Masks interrupts instead of taking the lock.
inline bool try_fast_release(void* block) {
  const UnmeasuredInterruptGuard guard;
  return !guard.were_masked() && state.lock.word == 0 && state.heap.try_fast_release(block);
}

[[gnu::noinline]] void release(void* address) {
  const HeapLock lock;
  state.heap.releaseBlock(KSQHeap::enclosing_block(address));
}
}  // namespace

extern "C" void free(void* address) noexcept {
  if (address && !try_fast_release(address)) release(address);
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
  return state.heap.freePoolBytes();
}

u64 KSQ_heap_size() {
  const HeapLock lock;
  return state.heap.total_bytes();
}
