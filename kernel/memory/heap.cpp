#include "kernel/memory/heap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "kernel/memory/page.h"

namespace {
// Returns the block size for an amount of data.
u64 block_size(u64 size) {
  return std::max(round_up(size + HeapBlock::kHeaderSize, 8), KSQHeap::kMinBlockSize);
}
constexpr u64 kSizeLimit = -u64{16};  // larger sizes would overflow

// Each pool ends with a block that is never free.
constexpr u64 kEndMarkerSize = 32;
HeapBlock* first_block(u64 base) { return HeapBlock::at(round_up(base, 8)); }
HeapBlock* end_marker(u64 end) { return HeapBlock::at(end / 8 * 8 - kEndMarkerSize); }

u64 previous_block_free_flag(const HeapBlock* header) {
  return header->isPreviousFree() ? HeapBlock::kPreviousBlockFreeFlag : 0;
}

void* mark_allocated(HeapBlock* block, u64 size, u64 flags) {
  block->set(size, flags);
  block->getNext()->set_previous_block_free(false);
  return block->data();
}
}  // namespace

void* KSQHeap::allocateBlock(u64 size) {
  if (size > kSizeLimit) return nullptr;
  const u64 needed = block_size(size);
  HeapBlock* const header = free_.find(needed);
  if (!header) return nullptr;

  const u64 newFreeSize = header->size() - needed;
  if (!free_.resize_in_place(header, newFreeSize)) return allocate_from(header, needed);
  return mark_allocated(header->block_at_offset(newFreeSize), needed, HeapBlock::kPreviousBlockFreeFlag);
}

// Allocates `needed` bytes at the end of a free block. The rest of the block remains free if it is large enough;
// otherwise it is allocated as well.
[[gnu::noinline]] void* KSQHeap::allocate_from(HeapBlock* header, u64 needed) {
  const u64 old_size = header->size();
  const u64 newFreeSize = old_size - needed;
  free_.remove(header);
  if (newFreeSize < kMinBlockSize) return mark_allocated(header, old_size, 0);
  free_.insert(header, newFreeSize);
  return mark_allocated(header->block_at_offset(newFreeSize), needed, HeapBlock::kPreviousBlockFreeFlag);
}

// Misuse that would corrupt the heap stops the image in the debug and in the release configuration.
#define CHECK_BLOCK(condition, text, block) \
  do {                                      \
    KSQ_ASSERT(condition, text);            \
    if (!(condition)) [[unlikely]]          \
      (block)->stop();                      \
  } while (false)

inline HeapBlock* KSQHeap::allocated_block(void* address) {
  HeapBlock* const header = HeapBlock::of(address);
  CHECK_BLOCK(address != nullptr, "block != 0", header);
  CHECK_BLOCK(reinterpret_cast<u64>(address) % 8 == 0, "isAligned(block)", header);
  CHECK_BLOCK(!header->isFree(), "not header->isFree()", header);
  CHECK_BLOCK(!header->getNext()->isPreviousFree(), "not header->getNext()->isPreviousFree()", header);
  return header;
}
#undef CHECK_BLOCK

void KSQHeap::releaseBlock(void* block) {
  HeapBlock* header = allocated_block(block);
  u64 size = header->size();
  HeapBlock* const next = header->getNext();
  if (next->isFree()) {
    KSQ_ASSERT(next->getNext()->isPreviousFree(), "nextFree->getNext()->isPreviousFree()");
    KSQ_ASSERT(!next->getNext()->isFree(), "not nextFree->getNext()->isFree()");
    free_.remove(next);
    size += next->size();
  } else {
    next->set_previous_block_free(true);
  }
  if (header->isPreviousFree()) {
    HeapBlock* const previous = header->block_at_offset(-header->previous_block_size());
    KSQ_ASSERT(!previous->isPreviousFree(), "not previousFree->isPreviousFree()");
    if (previous->getNext() != header) [[unlikely]]
      previous->stop();
    size += previous->size();
    if (free_.resize_in_place(previous, size)) return;
    free_.remove(previous);
    header = previous;
  }
  free_.insert(header, size);
}

void* KSQHeap::allocate_aligned_block(u64 alignment, u64 size) {
  if (!std::has_single_bit(alignment)) return nullptr;
  if (alignment <= 8) return allocateBlock(size);
  const u64 room = alignment + sizeof(AlignedPrefix) - 1;
  if (size + room < size) return nullptr;
  void* const block = allocateBlock(size + room);
  if (!block) return nullptr;
  const u64 last_possible = reinterpret_cast<u64>(block) + room;
  void* const address = reinterpret_cast<void*>(last_possible & -alignment);
  AlignedPrefix::of(address) = {block, AlignedPrefix::kMagic};
  return address;
}

void* KSQHeap::allocate_pages(u64 size) {
  const u64 room = kPageSize + kMinBlockSize;
  if (size + room < size) return nullptr;
  void* const block = allocateBlock(size + room);
  if (!block) return nullptr;
  const u64 data = reinterpret_cast<u64>(block);
  u64 pages = round_up(data, kPageSize);
  if (pages != data && pages - data < kMinBlockSize) pages += kPageSize;
  if (const u64 before = pages - data) {
    HeapBlock* const header = HeapBlock::of(block);
    header->block_at_offset(before)->set(header->size() - before, 0);
    header->set(before, previous_block_free_flag(header));
    releaseBlock(block);
  }
  // Releases the rest of the block, which lies behind the pages.
  return resize_block(reinterpret_cast<void*>(pages), size);
}

void* KSQHeap::resize_block(void* address, u64 size) {
  void* const original = enclosing_block(address);
  HeapBlock* const header = allocated_block(original);
  if (size > kSizeLimit) return nullptr;
  const u64 needed = block_size(size);
  if (original != address || (needed > header->size() && !extend_into_next_block(header, needed)))
    return move_block(header, address, size);
  if (const u64 rest_size = header->size() - needed; rest_size >= kMinBlockSize) {
    header->set(needed, previous_block_free_flag(header));
    HeapBlock* const rest = header->getNext();
    rest->set(rest_size, 0);
    releaseBlock(rest->data());
  }
  return address;
}

// Merges the block with a free one after it if both together are large enough, and returns whether it did.
bool KSQHeap::extend_into_next_block(HeapBlock* header, u64 needed) {
  HeapBlock* const next = header->getNext();
  const u64 size = header->size() + next->size();
  if (!next->isFree() || size < needed) return false;
  free_.remove(next);
  next->getNext()->set_previous_block_free(false);
  header->set(size, previous_block_free_flag(header));
  return true;
}

void* KSQHeap::move_block(HeapBlock* header, const void* data, u64 size) {
  void* const moved = allocateBlock(size);
  if (!moved) return nullptr;
  const u64 old_size = header->getNext()->address() - reinterpret_cast<u64>(data);
  std::memcpy(moved, data, std::min(old_size, size));
  releaseBlock(header->data());
  return moved;
}

KSQ_status KSQHeap::addToPool(u64 base, u64 size) {
  const u64 end = base + size;
  if (base == 0 || size < kMinPoolBlockSize || end < base) return KSQ_ST_INVALID;
  Pool* before = nullptr;  // the pools next to the new range
  Pool* after = nullptr;
  for (Pool& pool : std::span(pools_, pool_count_)) {
    if (base < pool.end() && pool.base < end) return KSQ_ST_EXISTS;
    if (pool.end() == base) before = &pool;
    if (pool.base == end) after = &pool;
  }
  if (!before && !after && pool_count_ == std::size(pools_)) return KSQ_ST_NO_MEMORY;

  HeapBlock* const first = before ? end_marker(base) : first_block(base);
  HeapBlock* const last = after ? first_block(end) : end_marker(end);
  if (!after) std::memset(static_cast<void*>(last), 0, kEndMarkerSize);
  first->set(last->address() - first->address(), before ? previous_block_free_flag(first) : 0);
  releaseBlock(first->data());

  total_ += size;
  log_pool_change({base, size}, before, after);
  return KSQ_ST_OK;
}

void KSQHeap::log_pool_change(Pool pool, Pool* before, Pool* after) {
  if (after) {
    pool.size += after->size;
    if (!before) *after = pool;
  }
  if (before) {
    before->size += pool.size;
    if (after) *after = pools_[--pool_count_];
  }
  if (!before && !after) pools_[pool_count_++] = pool;
}
