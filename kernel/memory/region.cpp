#include "kernel/memory/region.h"

#include <algorithm>
#include <array>

#include "kernel/assert.h"
#include "kernel/memory/malloc.h"

namespace {
// Unused block records. The static ones are needed before the heap exists.
FreeRangeBlock* spare_blocks;
constinit std::array<FreeRangeBlock, 48> first_blocks{};
std::size_t first_blocks_used;

FreeRangeBlock* create_block(const FreeRangeBlock& content) {
  FreeRangeBlock* block = spare_blocks;
  if (block)
    spare_blocks = block->next;
  else if (first_blocks_used < first_blocks.size())
    block = &first_blocks[first_blocks_used++];
  else
    block = static_cast<FreeRangeBlock*>(malloc(sizeof *block));
  if (block) *block = content;
  return block;
}

void recycle_block(FreeRangeBlock* block) {
  block->next = spare_blocks;
  spare_blocks = block;
}

void link(FreeRangeBlock* previous, FreeRangeBlock* block, FreeRangeBlock* next) {
  block->previous = previous;
  block->next = next;
  if (previous) previous->next = block;
  if (next) next->previous = block;
}
}  // namespace

bool Region::overlaps(VirtualPage page, u64 count) const {
  for (const FreeRangeBlock* block = first; block; block = block->next)
    if (page < block->end() && block->base < page + count) return true;
  return false;
}

KSQ_status Region::add(VirtualPage page, u64 count, u32 users) {
  FreeRangeBlock* const block =
      create_block({.base = page, .pages = count, .users = users, .used_pages = count * users});
  if (!block) return KSQ_ST_NO_MEMORY;
  FreeRangeBlock* before = nullptr;
  FreeRangeBlock* behind = first;
  for (; behind && behind->base < page; behind = behind->next) before = behind;
  link(before, block, behind);
  if (!before) first = block;
  const VirtualPage end = std::max(base + pages, block->end());
  base = first->base;
  pages = static_cast<u64>(end) - static_cast<u64>(base);
  return KSQ_ST_OK;
}

FreeRangeBlock* Region::allocate(u64 count) {
  FreeRangeBlock* best = nullptr;
  for (FreeRangeBlock* block = first; block; block = block->next)
    if (block->is_free() && block->pages >= count && (!best || block->pages < best->pages)) best = block;
  if (!best || count == 0 || !split(best, count)) return nullptr;
  best->users = 1;
  best->used_pages = count;
  return best;
}

FreeRangeBlock* Region::find(VirtualPage page, u64 count) const {
  for (FreeRangeBlock* block = first; block; block = block->next)
    if (block->contains(page, count)) return block;
  return nullptr;
}

FreeRangeBlock* Region::find_mapping(PhysicalPage page, u64 count, u32 attributes) const {
  constexpr u32 kCompared = 0xFFFF;  // type, shareability and permissions
  for (FreeRangeBlock* block = first; block; block = block->next) {
    const bool is_alike = block->attributes && (block->attributes & kCompared) == (attributes & kCompared);
    if (is_alike && block->physical <= page && page + count <= block->physical + block->pages) return block;
  }
  return nullptr;
}

KSQ_status Region::release(FreeRangeBlock* block, VirtualPage page, u64 count) {
  const u64 in_front = static_cast<u64>(page) - static_cast<u64>(block->base);
  if (!split(block, in_front + count) || (in_front && !split(block, in_front))) return KSQ_ST_NO_MEMORY;
  if (in_front) block = block->next;
  block->users = 0;
  block->attributes = 0;
  merge_with_next(block);
  if (block->previous) merge_with_next(block->previous);
  return KSQ_ST_OK;
}

// Splits a block after the first `count` pages. Returns false if there is no memory for the new record.
bool Region::split(FreeRangeBlock* block, u64 count) {
  if (block->pages == count) return true;
  FreeRangeBlock rest = *block;
  rest.base = block->base + count;
  rest.physical = block->physical + count;
  rest.pages = block->pages - count;
  rest.used_pages = rest.pages;
  FreeRangeBlock* const behind = create_block(rest);
  if (!behind) return false;
  block->pages = count;
  block->used_pages = count;
  link(block, behind, rest.next);
  return true;
}

void Region::merge_with_next(FreeRangeBlock* block) {
  FreeRangeBlock* const next = block->next;
  if (!next || !block->is_free() || !next->is_free() || block->end() != next->base) return;
  block->pages += next->pages;
  block->next = next->next;
  if (next->next) next->next->previous = block;
  recycle_block(next);
}
