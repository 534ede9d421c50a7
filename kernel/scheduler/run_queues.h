// The runnable threads, with a FIFO queue for each priority. The running thread stays in its queue.
#pragma once
#include <bit>

#include "kernel/scheduler/thread_record.h"

class RunQueues {
 public:
  static constexpr u32 kPriorityCount = 64;

  bool is_empty() const { return ready_ == 0; }

  // Returns the first thread of the highest priority. At least one thread must be runnable.
  _ksq_thread* best() const {
    _ksq_thread* const thread = queues_[kPriorityCount - 1 - std::countl_zero(ready_)].first();
    if (!thread) __builtin_unreachable();
    return thread;
  }

  // Appends the thread to the queue of its priority. Returns whether all other runnable threads have lower priorities.
  bool add(_ksq_thread* thread) {
    const bool is_best = ready_ >> thread->priority == 0;
    ready_ |= u64{1} << thread->priority;
    queues_[thread->priority].append(thread);
    return is_best;
  }
  [[gnu::always_inline]] void remove(_ksq_thread* thread) {
    if (Queue::remove(thread)) ready_ &= ~(u64{1} << thread->priority);
  }

  // Moves the thread to the back of its queue, and returns the first thread of this queue.
  _ksq_thread* next_with_same_priority(_ksq_thread* thread) {
    Queue::remove(thread);
    queues_[thread->priority].append(thread);
    return queues_[thread->priority].first();
  }

  bool is_only_ready_thread(const _ksq_thread* thread) const {
    return ready_ == u64{1} << thread->priority && Queue::is_only_element(thread);
  }

 private:
  using Queue = List<_ksq_thread, RunList>;

  u64 ready_ = 0;  // bit n is set while queue n is not empty
  Queue queues_[kPriorityCount];
};
