// Who can run: a first-in-first-out queue for each priority. The running thread keeps its place in its queue.
#pragma once
#include <bit>

#include "kernel/threads/thread.h"

class RunQueues {
 public:
  static constexpr u32 kPriorities = 64;

  bool is_empty() const { return ready_ == 0; }

  // The first thread of the highest priority. Not of empty queues.
  _ksq_thread* best() const {
    _ksq_thread* const thread = queues_[kPriorities - 1 - std::countl_zero(ready_)].first();
    if (!thread) __builtin_unreachable();
    return thread;
  }

  // Behind the others of its priority. Whether it is the best one.
  bool add(_ksq_thread* thread) {
    const bool is_best = ready_ >> thread->priority == 0;
    ready_ |= u64{1} << thread->priority;
    queues_[thread->priority].append(thread);
    return is_best;
  }
  [[gnu::always_inline]] void remove(_ksq_thread* thread) {
    if (Queue::remove(thread)) ready_ &= ~(u64{1} << thread->priority);
  }

  // The first thread of the same priority, after this one has gone behind the others.
  _ksq_thread* next_equal(_ksq_thread* thread) {
    Queue::remove(thread);
    queues_[thread->priority].append(thread);
    return queues_[thread->priority].first();
  }

  bool is_alone(const _ksq_thread* thread) const {
    return ready_ == u64{1} << thread->priority && Queue::is_alone(thread);
  }

 private:
  using Queue = List<_ksq_thread, RunList>;

  u64 ready_ = 0;  // a bit for each queue that is not empty
  Queue queues_[kPriorities];
};
