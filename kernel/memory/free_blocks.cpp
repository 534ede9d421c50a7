#include "kernel/memory/free_blocks.h"

#include "kernel/crash.h"

void HeapBlock::stop() const { KSQ_abort("!Heapblk:%p", static_cast<const void*>(this)); }

void FreeBlocks::stop_on_corrupt_links(const HeapBlock* block) {
  const HeapBlock* const larger = block->larger;
  if (!block->is_valid()) block->stop();
  if (larger && !(larger->is_valid() && larger->smaller == block)) larger->stop();
  block->smaller->stop();
}

u64 FreeBlocks::total_bytes() const {
  u64 sum = 0;
  for (const HeapBlock* block : first_)
    for (; block; block = block->larger) sum += block->size();
  return sum;
}
