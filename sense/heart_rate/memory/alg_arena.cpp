#include "sense/heart_rate/memory/alg_arena.h"

#include <algorithm>
#include <cstring>
#include <utility>

alg_arena_faults alg_arena_fault_counts;

namespace {
// The header in front of each block.
struct BlockHeader {
  s32 size;  // size including the header; negative: the block is free
  u32 prev_size;
  u32 seq;
  u32 unused;
};
constexpr u32 kHeaderSize = sizeof(BlockHeader);
static_assert(kHeaderSize == 16);

alignas(16) u8 storage[kAlgArenaSize];
struct Arena {
  u8 *base, *cursor;
  u64 capacity;  // 0 until the first allocation
  u32 bytes_in_use, bytes_in_holes, last_block_size, sequence, peak_use;
} arena;

bool is_in_arena(const u8* pointer) { return pointer >= arena.base && pointer < arena.base + arena.capacity; }
u64 free_bytes_at_top() { return static_cast<u64>(arena.base + arena.capacity - arena.cursor); }
BlockHeader* header_of(void* p) { return reinterpret_cast<BlockHeader*>(static_cast<u8*>(p) - kHeaderSize); }
u32 block_size(const BlockHeader* header) {
  return static_cast<u32>(header->size < 0 ? -header->size : header->size);
}

// Moves the cursor, where the next block will be allocated, below the free blocks at the end of the used memory.
// `above` is the end of the last block.
void release_free_blocks_at_top(u8* above) {
  while (arena.last_block_size) {
    u8* const place = above - arena.last_block_size;
    BlockHeader* const header = reinterpret_cast<BlockHeader*>(place);
    if (!is_in_arena(place) || block_size(header) != arena.last_block_size) {
      ++alg_arena_fault_counts.corrupt_chain;
      return;
    }
    if (header->size > 0) return;
    arena.bytes_in_use -= arena.last_block_size;
    arena.bytes_in_holes -= arena.last_block_size;
    arena.last_block_size = header->prev_size;
    arena.cursor = above = place;
  }
}
}  // namespace

void alg_arena_reset() {
  const auto [sequence, peak_use] = std::pair{arena.sequence, arena.peak_use};
  arena = {.base = storage, .cursor = storage, .sequence = sequence, .peak_use = peak_use};
}

void* alg_arena_alloc(u64 n) {
  if (!arena.cursor) return nullptr;
  if (n) arena.capacity = kAlgArenaSize;
  const u64 size = n <= kAlgArenaSize ? (n + kHeaderSize + 15) & ~u64{15} : n;
  if (size > free_bytes_at_top()) {
    ++alg_arena_fault_counts.exhausted;
    return nullptr;
  }
  u8* const place = arena.cursor;
  *reinterpret_cast<BlockHeader*>(place) = {static_cast<s32>(size), arena.last_block_size, arena.sequence++,
                                            0};
  arena.last_block_size = static_cast<u32>(size);
  arena.bytes_in_use += arena.last_block_size;
  arena.cursor += size;
  arena.peak_use = std::max(arena.peak_use, static_cast<u32>(arena.cursor - arena.base));
  return place + kHeaderSize;
}

void* alg_arena_calloc(u64 count, u64 elem_size) {
  u64 size;
  if (__builtin_mul_overflow(count, elem_size, &size)) size = ~u64{0};
  void* const block = alg_arena_alloc(size);
  if (block) std::memset(block, 0, size);
  return block;
}

void alg_arena_free(void* p) {
  if (!is_in_arena(static_cast<u8*>(p))) {
    ++alg_arena_fault_counts.foreign_pointer;
    return;
  }
  BlockHeader* const header = header_of(p);
  const s32 size = header->size;
  if (size < 1) {
    ++alg_arena_fault_counts.double_free;
    return;
  }
  u8* const place = reinterpret_cast<u8*>(header);
  header->size = -size;
  if (place + size != arena.cursor) {
    arena.bytes_in_holes += static_cast<u32>(size);
    return;
  }
  arena.bytes_in_use -= static_cast<u32>(size);
  arena.cursor = place;
  arena.last_block_size = header->prev_size;
  release_free_blocks_at_top(place);
}

void* alg_arena_realloc(void* p, u64 n) {
  if (!p) return alg_arena_alloc(n);
  if (!n) {
    alg_arena_free(p);
    return nullptr;
  }
  BlockHeader* const header = header_of(p);
  const u32 size = block_size(header);
  if (n + kHeaderSize <= size) return p;
  const bool is_top = reinterpret_cast<u8*>(header) + size == arena.cursor;
  if (n > kAlgArenaSize || n + kHeaderSize > free_bytes_at_top() + (is_top ? size : 0)) {
    ++alg_arena_fault_counts.exhausted;
    return nullptr;
  }
  // The freed block keeps its content, which is copied to the new block. The two blocks may overlap in either
  // direction.
  alg_arena_free(p);
  void* const moved = alg_arena_alloc(n);
  std::memmove(moved, p, size - kHeaderSize);
  return moved;
}

AlgArenaStatistics alg_arena_statistics() {
  const auto low = [](const void* place) { return static_cast<u32>(reinterpret_cast<u64>(place)); };
  return {low(arena.base),
          static_cast<u32>(arena.capacity),
          static_cast<u32>(free_bytes_at_top()),
          arena.bytes_in_holes,
          low(arena.cursor),
          arena.peak_use};
}
