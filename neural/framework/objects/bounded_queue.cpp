#include "neural/framework/objects/bounded_queue.h"

#include <cstring>

#include "kernel/time/timer.h"
#include "neural/framework/objects/logger.h"

namespace {
void signal(_ksq_semaphore* semaphore) {
  if (semaphore) ignore(KSQ_semaphore_signal(semaphore));
}

void advance_index(const _zqm_queue& queue, u32& index) {
  index = index + 1 < queue.capacity ? index + 1 : 0;
}

// push() and pop() must be called with the lock held.
KSQ_status push(_zqm_queue& queue, const void* element) {
  if (queue.is_full) return KSQ_ST_FULL;
  std::memcpy(queue.buffer + queue.write * queue.element_size, element, queue.element_size);
  advance_index(queue, queue.write);
  queue.is_full = queue.write == queue.read;
  if (queue.is_full) {
    ignore(KSQ_semaphore_try(&queue.not_full));
    signal(queue.events[kBecameFull]);
  } else {
    signal(&queue.not_full);
    signal(queue.events[kHasSpace]);
  }
  signal(&queue.not_empty);
  signal(queue.events[kHasElements]);
  return KSQ_ST_OK;
}

KSQ_status pop(_zqm_queue& queue, void* element) {
  if (queue.is_empty()) return KSQ_ST_EMPTY;
  std::memcpy(element, queue.buffer + queue.read * queue.element_size, queue.element_size);
  advance_index(queue, queue.read);
  queue.is_full = false;
  if (queue.is_empty()) {
    ignore(KSQ_semaphore_try(&queue.not_empty));
    signal(queue.events[kBecameEmpty]);
  } else {
    signal(&queue.not_empty);
    signal(queue.events[kHasElements]);
  }
  signal(&queue.not_full);
  signal(queue.events[kHasSpace]);
  return KSQ_ST_OK;
}

template <typename Step>
KSQ_status run_locked(_zqm_queue& queue, Step step) {
  const LockGuard guard(queue.lock);
  return step(queue);
}

template <typename Step>
KSQ_status wait(_zqm_queue& queue, _ksq_semaphore& changed, Step step) {
  for (;;) {
    ignore(KSQ_semaphore_wait(&changed));
    if (run_locked(queue, step) == KSQ_ST_OK) return KSQ_ST_OK;
  }
}

template <typename Step>
KSQ_status wait(_zqm_queue& queue, _ksq_semaphore& changed, u64 milliseconds, Step step) {
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(milliseconds * 1000);
  for (;;) {
    const u64 now = _ksq_timebase_now();
    const s64 left = now < end ? static_cast<s64>(_ksq_timer_ticks_to_us(end - now)) : 0;
    if (KSQ_semaphore_wait_timeout(&changed, left) == KSQ_ST_TIMED_OUT) return KSQ_ST_TIMED_OUT;
    if (run_locked(queue, step) == KSQ_ST_OK) return KSQ_ST_OK;
  }
}

auto try_to_enqueue(const void* element) {
  return [element](_zqm_queue& queue) { return push(queue, element); };
}
auto dequeue_operation(void* element) {
  return [element](_zqm_queue& queue) { return pop(queue, element); };
}
}  // namespace

KSQ_status zqmQueueInit(_zqm_queue* queue, u64 element_size, u32 capacity, void* buffer, u32 initial_count) {
  *queue = {.buffer = static_cast<u8*>(buffer),
            .element_size = element_size,
            .capacity = capacity,
            .read = 0,
            .write = initial_count < capacity ? initial_count : 0,
            .is_full = initial_count >= capacity,
            .lock = {},
            .not_empty = {},
            .not_full = {},
            .events = {}};
  if (!queue->is_full) signal(&queue->not_full);
  if (!queue->is_empty()) signal(&queue->not_empty);
  return KSQ_ST_OK;
}

KSQ_status zqmQueueEnqueue(_zqm_queue* queue, const void* element) {
  return run_locked(*queue, try_to_enqueue(element));
}
KSQ_status zqmQueueEnqueuew(_zqm_queue* queue, const void* element) {
  return wait(*queue, queue->not_full, try_to_enqueue(element));
}
KSQ_status zqmQueueEnqueuet(_zqm_queue* queue, const void* element, u64 milliseconds) {
  return wait(*queue, queue->not_full, milliseconds, try_to_enqueue(element));
}
KSQ_status zqmQueueDequeue(_zqm_queue* queue, void* element) {
  return run_locked(*queue, dequeue_operation(element));
}
KSQ_status zqmQueueDequeuew(_zqm_queue* queue, void* element) {
  return wait(*queue, queue->not_empty, dequeue_operation(element));
}
KSQ_status zqmQueueDequeuet(_zqm_queue* queue, void* element, u64 milliseconds) {
  return wait(*queue, queue->not_empty, milliseconds, dequeue_operation(element));
}

void zqmQueueRegisterSema(_zqm_queue* queue, _ksq_semaphore* semaphore, u32 event) {
  ZQM_ASSERT(event < kQueueEvents);
  const LockGuard guard(queue->lock);
  queue->events[event] = semaphore;
  const bool holds[kQueueEvents] = {!queue->is_empty(), !queue->is_full, queue->is_full, queue->is_empty()};
  if (holds[event]) signal(semaphore);
}

u32 zqmQueueCount(_zqm_queue* queue) {
  const LockGuard guard(queue->lock);
  if (queue->is_full) return queue->capacity;
  return queue->write - queue->read + (queue->write < queue->read ? queue->capacity : 0);
}
