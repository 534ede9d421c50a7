// A queue of elements that are copied in and out, for any number of threads, in memory of its user. Semaphores can be
// told of what happens to it.
#pragma once
#include "kernel/threads/lock.h"
#include "kernel/threads/semaphore.h"

enum QueueEvent : u32 { kHasElements, kHasRoom, kBecameFull, kBecameEmpty, kQueueEvents };

struct _zqm_queue {
  u8* buffer;
  u64 element_size;
  u32 capacity;
  u32 read, write;
  bool is_full;  // with `read` at `write`; otherwise it is empty then
  _ksq_lock lock;
  _ksq_semaphore not_empty, not_full;  // for those who wait
  _ksq_semaphore* events[kQueueEvents];

  bool is_empty() const { return read == write && !is_full; }
};

extern "C" {
// The buffer may hold elements already.
KSQ_status zqmQueueInit(_zqm_queue* queue, u64 element_size, u32 capacity, void* buffer, u32 initial_count);

KSQ_status zqmQueueEnqueue(_zqm_queue* queue, const void* element);  // KSQ_ST_FULL
KSQ_status zqmQueueEnqueuew(_zqm_queue* queue, const void* element);
KSQ_status zqmQueueEnqueuet(_zqm_queue* queue, const void* element, u64 milliseconds);  // KSQ_ST_TIMED_OUT
KSQ_status zqmQueueDequeue(_zqm_queue* queue, void* element);                           // KSQ_ST_EMPTY
KSQ_status zqmQueueDequeuew(_zqm_queue* queue, void* element);
KSQ_status zqmQueueDequeuet(_zqm_queue* queue, void* element, u64 milliseconds);

// Signalled from now on, and at once if it is so already. Null ends it.
void zqmQueueRegisterSema(_zqm_queue* queue, _ksq_semaphore* semaphore, u32 event);
u32 zqmQueueCount(_zqm_queue* queue);
}

// Takes an element. Waits for one as long as `milliseconds` says: 0 is not at all, a negative number is without a limit.
inline KSQ_status dequeue(_zqm_queue& queue, void* element, int milliseconds) {
  if (milliseconds < 0) return zqmQueueDequeuew(&queue, element);
  if (milliseconds == 0) return zqmQueueDequeue(&queue, element);
  return zqmQueueDequeuet(&queue, element, static_cast<u64>(milliseconds));
}
