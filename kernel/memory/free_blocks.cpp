#include "kernel/memory/free_blocks.h"

#include "kernel/host/crashlog.h"

void HeapBlock::stop() const { KSQ_abort("!Heapblk:%p", static_cast<const void*>(this)); }

void FreeBlocks::stopAtFault(const HeapBlock* block) {
  const HeapBlock* const larger = block->larger;
  if (!block->isSound()) block->stop();
  if (larger && !(larger->isSound() && larger->smaller == block)) larger->stop();
  block->smaller->stop();
}

u64 FreeBlocks::bytes() const {
  u64 sum = 0;
  for (const HeapBlock* block : first_)
    for (; block; block = block->larger) sum += block->size();
  return sum;
}
