// Who can run: a first-in-first-out queue for each priority. The running thread keeps its place in its queue.
#pragma once
#include <bit>

#include "kernel/threads/thread.h"

class RunQueues {
 public:
  static constexpr u32 kPriorities = 64;

  bool is_empty() const { return ready_ == 0; }

  // The first thread of the highest priority. Not of empty queues.
  _ksq_thread* best() const { return queues_[kPriorities - 1 - std::countl_zero(ready_)].first(); }

  // Behind the others of its priority. Whether it is the best one.
  bool add(_ksq_thread* thread) {
    const bool is_best = ready_ >> thread->priority == 0;
    ready_ |= u64{1} << thread->priority;
    queues_[thread->priority].append(thread);
    return is_best;
  }
  void remove(_ksq_thread* thread) {
    if (Queue::remove(thread)) ready_ &= ~(u64{1} << thread->priority);
  }

  u32 count() const {
    u32 count = 0;
    for (u64 left = ready_; left; left &= left - 1)
      for ([[maybe_unused]] const _ksq_thread& thread : queues_[std::countr_zero(left)]) ++count;
    return count;
  }

 private:
  using Queue = List<_ksq_thread, RunList>;

  u64 ready_ = 0;  // a bit for each queue that is not empty
  Queue queues_[kPriorities];
};
