#include "kernel/threads/nub_manager.h"

#include "kernel/core/interrupts.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/semaphore.h"

namespace {
class Pool {
 public:
  bool allocate(u32 count, _ksq_semaphore_nub** chain) {
    const UnmeasuredInterruptGuard guard;
    if (count > free_) return false;
    _ksq_semaphore_nub** end = chain;
    *chain = first_;
    for (u32 i = 0; i < count; ++i) end = &(*end)->next_of_thread;
    first_ = *end;
    *end = nullptr;
    free_ -= count;
    return true;
  }

  void add(_ksq_semaphore_nub* first, _ksq_semaphore_nub* last, u32 count) {
    const UnmeasuredInterruptGuard guard;
    last->next_of_thread = first_;
    first_ = first;
    free_ += count;
  }

 private:
  _ksq_semaphore_nub* first_ = nullptr;
  u32 free_ = 0;
};
Pool pool;

constexpr u32 kNubsPerAllocation = 8;

KSQ_status allocate_nubs(u32 count) {
  auto* const nubs = static_cast<_ksq_semaphore_nub*>(calloc(count, sizeof(_ksq_semaphore_nub)));
  if (!nubs) return KSQ_ST_NO_MEMORY;
  for (u32 i = 1; i < count; ++i) nubs[i - 1].next_of_thread = &nubs[i];
  pool.add(nubs, &nubs[count - 1], count);
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status _ksq_nubs_allocate(u32 count, _ksq_semaphore_nub** chain) {
  while (!pool.allocate(count, chain))
    if (const KSQ_status status = allocate_nubs(kNubsPerAllocation); status != KSQ_ST_OK) return status;
  return KSQ_ST_OK;
}

void _ksq_nubs_release(_ksq_semaphore_nub* chain) {
  if (!chain) return;
  u32 count = 1;
  _ksq_semaphore_nub* last = chain;
  for (; last->next_of_thread; last = last->next_of_thread) ++count;
  pool.add(chain, last, count);
}

KSQ_status KSQ_semaphore_preallocate(u32 count, u32) { return count ? allocate_nubs(count) : KSQ_ST_OK; }
