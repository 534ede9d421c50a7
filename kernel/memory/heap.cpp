#include "kernel/memory/heap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "kernel/assert.h"
#include "kernel/memory/page.h"

namespace {
constexpr u64 kHeaderSize = 8;
constexpr u64 kPoolEndSize = 32;  // a block that is never free stands behind the last one of a pool

// In front of an aligned address within a block. The mark lies where a block's header would.
struct AlignedPrefix {
  void* block;
  u64 mark;
};
constexpr u64 kAlignedMark = 0xAB5C155A;

[[noreturn, gnu::cold]] void stop_at(const void* block) { KSQ_abort("!Heapblk:%p", block); }

template <typename T>
T* at(const void* base, u64 offset) {
  return reinterpret_cast<T*>(reinterpret_cast<u64>(base) + offset);
}

bool isAligned(const void* address) { return reinterpret_cast<u64>(address) % 8 == 0; }

// The whole block for so many bytes of data.
u64 blockSize(u64 size) { return std::max(round_up(size + kHeaderSize, 8), KSQHeap::kMinBlockSize); }
constexpr u64 kSizeLimit = -u64{16};  // beyond it, the sum overflows
}  // namespace

// What would corrupt the heap stops both configurations.
#define CHECK_BLOCK(holds, text, block) \
  do {                                  \
    KSQ_ASSERT(holds, text);            \
    if (!(holds)) [[unlikely]]          \
      stop_at(block);                   \
  } while (false)

class KSQHeap::Block {
 public:
  static constexpr u64 kFree = 1, kPreviousFree = 2;

  u64 size() const { return word_ & ~u64{7}; }
  bool isFree() const { return word_ & kFree; }
  bool isPreviousFree() const { return word_ & kPreviousFree; }
  Block* getNext() const { return at<Block>(this, size()); }
  Block* getPrevious() const;  // a free one
  void* data() { return &smaller; }

  void set(u64 size, bool previous_free) { word_ = size | (previous_free ? kPreviousFree : 0); }
  void setFree(u64 size) {
    word_ = size | kFree;
    footer(size) = size;
  }
  void setPreviousFree(bool free) { word_ = free ? word_ | kPreviousFree : word_ & ~u64{kPreviousFree}; }

  void check() const {
    if (footer(size()) != size()) [[unlikely]]
      stop_at(this);
  }
  void checkLinks() const;

 private:
  u64& footer(u64 size) const { return *at<u64>(this, size - sizeof(u64)); }

  u64 word_;

 public:
  // The neighbours in the free list. In an allocated block the user's data begins here.
  Block* smaller;
  Block* larger;
};

KSQHeap::Block* KSQHeap::Block::getPrevious() const {
  const u64 size = *at<u64>(this, -sizeof(u64));
  Block* const previous = at<Block>(this, -size);
  if (previous->size() != size) [[unlikely]]
    stop_at(previous);
  return previous;
}

void KSQHeap::Block::checkLinks() const {
  check();
  if (smaller) {
    smaller->check();
    if (smaller->larger != this) [[unlikely]]
      stop_at(smaller);
  }
  if (larger) {
    larger->check();
    if (larger->smaller != this) [[unlikely]]
      stop_at(larger);
  }
}

void KSQHeap::insert(Block* block) {
  Block* smaller = nullptr;
  Block* larger = smallest_;
  for (; larger && larger->size() < block->size(); larger = larger->larger) smaller = larger;
  block->smaller = smaller;
  block->larger = larger;
  if (larger) {
    larger->check();
    larger->smaller = block;
  }
  if (smaller) smaller->check();
  (smaller ? smaller->larger : smallest_) = block;
}

void KSQHeap::remove(Block* block) {
  block->checkLinks();
  (block->smaller ? block->smaller->larger : smallest_) = block->larger;
  if (block->larger) block->larger->smaller = block->smaller;
}

// Mostly a free block keeps its place in the list when its size changes.
void KSQHeap::resizeFree(Block* block, u64 size) {
  block->checkLinks();
  const bool in_order =
      (!block->smaller || block->smaller->size() < size) && (!block->larger || block->larger->size() >= size);
  if (!in_order) remove(block);
  block->setFree(size);
  if (!in_order) insert(block);
}

void* KSQHeap::allocateBlock(u64 size) {
  if (size > kSizeLimit) return nullptr;
  const u64 needed = blockSize(size);
  Block* header = smallest_;
  while (header && header->size() < needed) header = header->larger;
  if (!header) return nullptr;

  header->getNext()->setPreviousFree(false);
  const u64 newFreeSize = header->size() - needed;
  if (newFreeSize < kMinBlockSize) {
    remove(header);
    header->set(header->size(), false);
    return header->data();
  }
  resizeFree(header, newFreeSize);
  Block* const result = header->getNext();
  result->set(needed, true);
  return result->data();
}

KSQHeap::Block* KSQHeap::allocatedBlock(void* address) {
  CHECK_BLOCK(address != nullptr, "block != 0", address);
  CHECK_BLOCK(isAligned(address), "isAligned(block)", address);
  Block* const header = at<Block>(address, -kHeaderSize);
  CHECK_BLOCK(!header->isFree(), "not header->isFree()", header);
  CHECK_BLOCK(!header->getNext()->isPreviousFree(), "not header->getNext()->isPreviousFree()", header);
  return header;
}

void KSQHeap::releaseBlock(void* address) { release(allocatedBlock(address)); }

// Turns an allocated block into a free one, together with its free neighbours.
void KSQHeap::release(Block* header) {
  u64 size = header->size();
  Block* const next = header->getNext();
  if (next->isFree()) {
    KSQ_ASSERT(next->getNext()->isPreviousFree(), "nextFree->getNext()->isPreviousFree()");
    KSQ_ASSERT(!next->getNext()->isFree(), "not nextFree->getNext()->isFree()");
    remove(next);
    size += next->size();
  } else {
    next->setPreviousFree(true);
  }
  if (header->isPreviousFree()) {
    Block* const previous = header->getPrevious();
    KSQ_ASSERT(!previous->isPreviousFree(), "not previousFree->isPreviousFree()");
    resizeFree(previous, previous->size() + size);
  } else {
    header->setFree(size);
    insert(header);
  }
}

void* KSQHeap::resizeBlock(void* address, u64 size) {
  void* const original = originalBlock(address);
  Block* const header = allocatedBlock(original);
  if (size > kSizeLimit) return nullptr;
  const u64 needed = blockSize(size);
  if (original != address || (needed > header->size() && !absorbNext(header, needed)))
    return moveBlock(header, address, size);
  if (header->size() >= needed + kMinBlockSize) {
    Block* const rest = at<Block>(header, needed);
    rest->set(header->size() - needed, false);
    header->set(needed, header->isPreviousFree());
    release(rest);
  }
  return address;
}

// Whether the block and a free one behind it together are large enough, and now one.
bool KSQHeap::absorbNext(Block* header, u64 needed) {
  Block* const next = header->getNext();
  const u64 size = header->size() + next->size();
  if (!next->isFree() || size < needed) return false;
  remove(next);
  next->getNext()->setPreviousFree(false);
  header->set(size, header->isPreviousFree());
  return true;
}

void* KSQHeap::moveBlock(Block* header, const void* data, u64 size) {
  void* const moved = allocateBlock(size);
  if (!moved) return nullptr;
  const u64 old_size = reinterpret_cast<u64>(header->getNext()) - reinterpret_cast<u64>(data);
  std::memcpy(moved, data, std::min(old_size, size));
  release(header);
  return moved;
}

// The first block of a pool, and the one that ends it.
KSQHeap::Block* KSQHeap::poolStart(u64 base) { return reinterpret_cast<Block*>(round_up(base, 8)); }
KSQHeap::Block* KSQHeap::poolEnd(u64 end) { return reinterpret_cast<Block*>(end / 8 * 8 - kPoolEndSize); }

KSQ_status KSQHeap::addToPool(u64 base, u64 size) {
  const u64 end = base + size;
  if (base == 0 || size < kMinPoolBlockSize || end < base) return KSQ_ST_INVALID;
  Pool* before = nullptr;  // the pools that the range touches
  Pool* behind = nullptr;
  for (Pool& pool : std::span(pools_, pool_count_)) {
    if (base < pool.end() && pool.base < end) return KSQ_ST_EXISTS;
    if (pool.end() == base) before = &pool;
    if (pool.base == end) behind = &pool;
  }
  if (!before && !behind && pool_count_ == std::size(pools_)) return KSQ_ST_NO_MEMORY;

  Block* const first = before ? poolEnd(base) : poolStart(base);
  Block* const last = behind ? poolStart(end) : poolEnd(end);
  if (!behind) std::memset(static_cast<void*>(last), 0, kPoolEndSize);
  first->set(reinterpret_cast<u64>(last) - reinterpret_cast<u64>(first), before && first->isPreviousFree());
  release(first);

  total_ += size;
  recordPool({base, size}, before, behind);
  return KSQ_ST_OK;
}

void KSQHeap::recordPool(Pool pool, Pool* before, Pool* behind) {
  if (behind) {
    pool.size += behind->size;
    if (!before) *behind = pool;
  }
  if (before) {
    before->size += pool.size;
    if (behind) *behind = pools_[--pool_count_];
  }
  if (!before && !behind) pools_[pool_count_++] = pool;
}

u64 KSQHeap::freePoolBytes() const {
  u64 sum = 0;
  for (const Block* block = smallest_; block; block = block->larger) sum += block->size();
  return sum;
}

void* KSQHeap::allocateAlignedBlock(u64 alignment, u64 size) {
  if (!std::has_single_bit(alignment)) return nullptr;
  if (alignment <= 8) return allocateBlock(size);
  const u64 room = alignment + sizeof(AlignedPrefix) - 1;
  if (size + room < size) return nullptr;
  void* const block = allocateBlock(size + room);
  if (!block) return nullptr;
  void* const address = reinterpret_cast<void*>((reinterpret_cast<u64>(block) + room) & -alignment);
  *at<AlignedPrefix>(address, -sizeof(AlignedPrefix)) = {block, kAlignedMark};
  return address;
}

void* KSQHeap::originalBlock(void* address) {
  const auto& prefix = *at<AlignedPrefix>(address, -sizeof(AlignedPrefix));
  return prefix.mark == kAlignedMark ? prefix.block : address;
}
