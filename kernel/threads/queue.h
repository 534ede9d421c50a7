// A bounded FIFO queue for any number of producers and consumers. The try functions may be called from interrupt handlers.
// Adding an entry signals `entries`, unless it goes straight to a waiting consumer; removing one signals `space`.
#pragma once
#include "kernel/threads/semaphore.h"

struct _ksq_queue {
  u32 capacity;
  u32 entry_size;
  u32 head, tail;  // total entries removed and added so far; both wrap around
  u8* first;       // the oldest entry
  u8* free;        // where the next entry is stored
  u8* storage;
  u8* end;
  _ksq_semaphore entries;
  _ksq_semaphore space;
};

KSQ_status KSQ_queue_init(_ksq_queue* queue, u32 capacity, u32 entry_size = 8);
void KSQ_queue_destroy(_ksq_queue* queue);
KSQ_status KSQ_queue_try_add(_ksq_queue* queue, const void* entry);  // returns KSQ_ST_FULL instead of waiting
// Returns KSQ_ST_EMPTY instead of waiting; a null `entry` discards the data.
KSQ_status KSQ_queue_try_remove(_ksq_queue* queue, void* entry);
KSQ_status KSQ_queue_add(_ksq_queue* queue, const void* entry);
KSQ_status KSQ_queue_add_timeout(_ksq_queue* queue, const void* entry, s64 microseconds);
KSQ_status KSQ_queue_remove(_ksq_queue* queue, void* entry);
KSQ_status _ksq_queue_remove_timeout(_ksq_queue* queue, void* entry, s64 microseconds);
u32 KSQ_queue_count(const _ksq_queue* queue);
bool KSQ_queue_empty(const _ksq_queue* queue);
void _ksq_queue_snapshot(const _ksq_queue* queue, u32* read, u32* write);  // copies both counters atomically
