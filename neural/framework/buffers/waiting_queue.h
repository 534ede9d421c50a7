// A queue of free objects. Threads can wait for one.
#pragma once
#include <memory>

#include "neural/framework/objects/bounded_queue.h"

template <typename T>
class BufferWaitQueue {
 public:
  explicit BufferWaitQueue(u32 capacity) : storage_(new T*[capacity]) {
    ignore(zqmQueueInit(&queue_, sizeof(T*), capacity, storage_.get(), 0));
  }

  void push(T* free) { ignore(zqmQueueEnqueuew(&queue_, &free)); }
  // Waits up to `milliseconds`, or without a limit (-1). Returns null if no object became free.
  T* pop(int milliseconds = -1) {
    T* free = nullptr;
    return dequeue(queue_, &free, milliseconds) == KSQ_ST_OK ? free : nullptr;
  }
  u32 count() { return zqmQueueCount(&queue_); }

 private:
  const std::unique_ptr<T*[]> storage_;
  _zqm_queue queue_{};
};
