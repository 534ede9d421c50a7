#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/memory/malloc.h"
#include "kernel/scheduler/semaphore_waiters.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/time_limit.h"

// Entries are copied with interrupts masked: they are small, and no consumer ever sees a half-written one.
namespace {
bool is_full(const _ksq_queue* queue) { return queue->tail - queue->head == queue->capacity; }
bool is_empty(const _ksq_queue* queue) { return queue->tail == queue->head; }

inline void copy_entry(const _ksq_queue* queue, void* to, const void* from) {
  if (queue->entry_size == sizeof(u64)) [[likely]]
    std::memcpy(to, from, sizeof(u64));
  else
    std::memcpy(to, from, queue->entry_size);
}

inline void advance_slot(const _ksq_queue* queue, u8*& slot) {
  slot += queue->entry_size;
  if (slot == queue->end) slot = queue->storage;
}

inline KSQ_status add(_ksq_queue* queue, const void* entry, const UnmeasuredInterruptGuard& guard) {
  _ksq_semaphore_nub* const receiver = top_waiter(&queue->entries);
  if (receiver && receiver->thread->entry_destination && is_empty(queue)) {  // hand the entry over directly
    copy_entry(queue, std::exchange(receiver->thread->entry_destination, nullptr), entry);
    wake_top_waiter(&queue->entries, receiver, guard);
    return KSQ_ST_OK;
  }
  if (is_full(queue)) return KSQ_ST_FULL;
  copy_entry(queue, queue->free, entry);
  advance_slot(queue, queue->free);
  ++queue->tail;
  ignore(signal(&queue->entries, guard));
  return KSQ_ST_OK;
}

inline KSQ_status remove(_ksq_queue* queue, void* entry, const UnmeasuredInterruptGuard& guard) {
  if (is_empty(queue)) return KSQ_ST_EMPTY;
  if (entry) copy_entry(queue, entry, queue->first);
  advance_slot(queue, queue->first);
  ++queue->head;
  ignore(signal(&queue->space, guard));
  return KSQ_ST_OK;
}

struct NoTimeLimit {
  static constexpr bool has_expired() { return false; }
};

template <typename Limit>
[[gnu::noinline]] KSQ_status add_or_time_out(const Limit& limit, _ksq_queue* queue, const void* entry) {
  const UnmeasuredInterruptGuard guard;
  while (add(queue, entry, guard) != KSQ_ST_OK) {
    if (limit.has_expired()) return KSQ_ST_TIMED_OUT;
    if (const KSQ_status status = wait(&queue->space, guard); status != KSQ_ST_OK) return status;
  }
  if (!is_full(queue)) ignore(signal(&queue->space, guard));  // lets the next producer add an entry
  return KSQ_ST_OK;
}

template <typename Limit>
[[gnu::noinline]] KSQ_status remove_or_time_out(const Limit& limit, _ksq_queue* queue, void* entry) {
  const UnmeasuredInterruptGuard guard;
  while (remove(queue, entry, guard) != KSQ_ST_OK) {
    if (limit.has_expired()) return KSQ_ST_TIMED_OUT;
    void*& entry_destination = _ksq_current_threads[0]->entry_destination;
    entry_destination = entry;
    const KSQ_status status = wait(&queue->entries, guard);
    const bool has_come = std::exchange(entry_destination, nullptr) != entry;
    if (status != KSQ_ST_OK || has_come) return status;
  }
  if (!is_empty(queue)) ignore(signal(&queue->entries, guard));  // lets the next consumer remove an entry
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status KSQ_queue_init(_ksq_queue* queue, u32 capacity, u32 entry_size) {
  KSQ_ASSERT(capacity > 0, "capacity > 0");
  const u64 size = u64{capacity} * entry_size;
  u8* const storage = static_cast<u8*>(malloc(size));
  if (!storage) return KSQ_ST_NO_MEMORY;
  *queue = {
      .capacity = capacity,
      .entry_size = entry_size,
      .first = storage,
      .free = storage,
      .storage = storage,
      .end = storage + size,
  };
  KSQ_status status = KSQ_semaphore_init(&queue->entries);
  if (status == KSQ_ST_OK) {
    status = KSQ_semaphore_init(&queue->space);
    if (status == KSQ_ST_OK) return status;
    ignore(_ksq_semaphore_destroy(&queue->entries));
  }
  free(storage);
  return status;
}

void KSQ_queue_destroy(_ksq_queue* queue) {
  ignore(_ksq_semaphore_destroy(&queue->entries));
  ignore(_ksq_semaphore_destroy(&queue->space));
  free(queue->storage);
}

KSQ_status KSQ_queue_try_add(_ksq_queue* queue, const void* entry) {
  const UnmeasuredInterruptGuard guard;
  return add(queue, entry, guard);
}
KSQ_status KSQ_queue_try_remove(_ksq_queue* queue, void* entry) {
  const UnmeasuredInterruptGuard guard;
  return remove(queue, entry, guard);
}

KSQ_status KSQ_queue_add(_ksq_queue* queue, const void* entry) {
  const KSQ_status status = KSQ_queue_try_add(queue, entry);
  return status == KSQ_ST_OK ? status : add_or_time_out(NoTimeLimit(), queue, entry);
}
KSQ_status KSQ_queue_remove(_ksq_queue* queue, void* entry) {
  return remove_or_time_out(NoTimeLimit(), queue, entry);
}

KSQ_status KSQ_queue_add_timeout(_ksq_queue* queue, const void* entry, s64 microseconds) {
  if (microseconds < 0) return KSQ_ST_INVALID;
  return add_or_time_out(TimeLimit(static_cast<u64>(microseconds)), queue, entry);
}
KSQ_status _ksq_queue_remove_timeout(_ksq_queue* queue, void* entry, s64 microseconds) {
  if (microseconds < 0) return KSQ_ST_INVALID;
  return remove_or_time_out(TimeLimit(static_cast<u64>(microseconds)), queue, entry);
}

u32 KSQ_queue_count(const _ksq_queue* queue) {
  const UnmeasuredInterruptGuard guard;
  return queue->tail - queue->head;
}
bool KSQ_queue_empty(const _ksq_queue* queue) { return KSQ_queue_count(queue) == 0; }

void _ksq_queue_snapshot(const _ksq_queue* queue, u32* read, u32* write) {
  const UnmeasuredInterruptGuard guard;
  *read = queue->head;
  *write = queue->tail;
}
