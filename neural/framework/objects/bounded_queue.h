// A queue that copies its elements, for any number of threads. The user provides the memory, and can register
// semaphores for changes of the queue's state.
#pragma once
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"

enum QueueEvent : u32 { kHasElements, kHasSpace, kBecameFull, kBecameEmpty, kQueueEvents };

struct _zqm_queue {
  u8* buffer;
  u64 element_size;
  u32 capacity;
  u32 read, write;
  bool is_full;  // distinguishes a full queue from an empty one when `read` equals `write`
  _ksq_lock lock;
  _ksq_semaphore not_empty, not_full;  // wake threads that wait for an element or for room
  _ksq_semaphore* events[kQueueEvents];

  bool is_empty() const { return read == write && !is_full; }
};

extern "C" {
// `initial_count` elements are already in the buffer.
KSQ_status zqmQueueInit(_zqm_queue* queue, u64 element_size, u32 capacity, void* buffer, u32 initial_count);

// Returns KSQ_ST_FULL if there is no room.
KSQ_status zqmQueueEnqueue(_zqm_queue* queue, const void* element);
KSQ_status zqmQueueEnqueuew(_zqm_queue* queue, const void* element);
// Returns KSQ_ST_TIMED_OUT if there was no room in time.
KSQ_status zqmQueueEnqueuet(_zqm_queue* queue, const void* element, u64 milliseconds);
KSQ_status zqmQueueDequeue(_zqm_queue* queue, void* element);  // returns KSQ_ST_EMPTY if there is no element
KSQ_status zqmQueueDequeuew(_zqm_queue* queue, void* element);
KSQ_status zqmQueueDequeuet(_zqm_queue* queue, void* element, u64 milliseconds);

// The semaphore is signalled each time the QueueEvent occurs, and at once if the queue is already in the state that
// `event` names. Null removes the registration.
void zqmQueueRegisterSema(_zqm_queue* queue, _ksq_semaphore* semaphore, u32 event);
u32 zqmQueueCount(_zqm_queue* queue);
}

// Takes an element and waits for it up to `milliseconds`; 0: does not wait; negative: no limit.
inline KSQ_status dequeue(_zqm_queue& queue, void* element, int milliseconds) {
  if (milliseconds < 0) return zqmQueueDequeuew(&queue, element);
  if (milliseconds == 0) return zqmQueueDequeue(&queue, element);
  return zqmQueueDequeuet(&queue, element, static_cast<u64>(milliseconds));
}
