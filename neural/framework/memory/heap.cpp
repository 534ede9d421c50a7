#include "neural/framework/memory/heap.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>
#include <new>

#include "kernel/memory/malloc.h"
#include "kernel/scheduler/lock.h"
#include "neural/framework/platform/early_panic.h"

namespace {
constexpr u64 kKernelHeapSize = 512 << 10;

struct HeapRange {
  u64 base, size;
};

_ksq_lock heap_lock;  // protects the following variables
constinit KSQHeap heap;
HeapRange ranges[4];
u32 range_count = 0;  // 0: not initialised yet; the kernel's heap is used instead

KSQ_status add(void* base, std::size_t size) {
  const LockGuard guard(heap_lock);
  KSQ_CHECK(range_count < std::size(ranges), "range_count < std::size(ranges)");
  ranges[range_count++] = {reinterpret_cast<u64>(base), size};
  return heap.addToPool(reinterpret_cast<u64>(base), size);
}

template <typename Allocate>
void* allocate_with_heap_lock(Allocate allocate) {
  if (!range_count) return nullptr;
  const LockGuard guard(heap_lock);
  return allocate();
}
}  // namespace

KSQ_status _zqmHeapInit(void* base, std::size_t size) {
  if (size <= 2 * kKernelHeapSize)
    zqm_early_panic(KSQ_ST_NO_MEMORY, "initial heap size must > _zqmHeapSystemHeapAllocation * 2!");
  const KSQ_status status = KSQ_heap_add_pool(reinterpret_cast<u64>(base), kKernelHeapSize);
  return status == KSQ_ST_OK ? add(static_cast<u8*>(base) + kKernelHeapSize, size - kKernelHeapSize) : status;
}
KSQ_status _zqmHeapAddExtra(void* base, std::size_t size) { return size ? add(base, size) : KSQ_ST_OK; }

void* _zqmMalloc(std::size_t size) {
  void* const block = allocate_with_heap_lock([=] { return heap.allocateBlock(size); });
  return block ? block : malloc(size);
}

void* _zqmCalloc(std::size_t count, std::size_t size) {
  std::size_t bytes;
  void* block = nullptr;
  if (!__builtin_mul_overflow(count, size, &bytes))
    block = allocate_with_heap_lock([=] { return heap.allocateBlock(bytes); });
  if (!block) return calloc(count, size);
  std::memset(block, 0, bytes);
  return block;
}

void* _zqmAlignedAlloc(std::size_t alignment, std::size_t size) {
  constexpr std::size_t kOwnAlignment = 8, kMax = std::numeric_limits<std::size_t>::max();
  const bool is_power = alignment && !(alignment & (alignment - 1));
  const auto allocate = [=] {
    return alignment <= kOwnAlignment ? heap.allocateBlock(size)
                                      : heap.allocate_aligned_block(alignment, size);
  };
  if (is_power && size <= kMax - alignment - 16)
    if (void* const block = allocate_with_heap_lock(allocate)) return block;
  return aligned_alloc(alignment, size);
}

void _zqmFree(void* block) {
  if (!checkPtrInMyMemoryRange(block, 1)) return free(block);
  const LockGuard guard(heap_lock);
  heap.releaseBlock(KSQHeap::enclosing_block(block));
}

std::size_t _zqmHeapSize() { return heap.total_bytes(); }
std::size_t _zqmHeapfree() {
  const LockGuard guard(heap_lock);
  return heap.freePoolBytes();
}

bool checkPtrInMyMemoryRange(const void* address, std::size_t length) {
  const u64 start = reinterpret_cast<u64>(address);
  return std::any_of(ranges, ranges + range_count, [=](const HeapRange& range) {
    return start >= range.base && length <= range.size && start - range.base <= range.size - length;
  });
}

// Callers do not check for failure, so a failed allocation stops the image.
void* operator new(std::size_t size) {
  void* const block = _zqmMalloc(size);
  if (!block) KSQ_abort("CXXnew:%zu", size);
  return block;
}
void* operator new[](std::size_t size) { return operator new(size); }
void* operator new(std::size_t size, std::align_val_t alignment) {
  void* const block = _zqmAlignedAlloc(static_cast<std::size_t>(alignment), size);
  if (!block) KSQ_abort("CXXnew:%zu", size);
  return block;
}

void operator delete(void* block) noexcept { _zqmFree(block); }
void operator delete(void* block, std::size_t) noexcept { _zqmFree(block); }
void operator delete[](void* block) noexcept { _zqmFree(block); }
void operator delete[](void* block, std::size_t) noexcept { _zqmFree(block); }
