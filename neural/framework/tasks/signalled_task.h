// Base class for objects with their own task, which waits for several semaphores and calls the object for each signal.
//
//   class Miller : SignalledTask {
//    public:
//     Miller() { spawn("miller", 20, 100, {grain_}); }
//     ~Miller() override { end(); }  // first, since the task still uses the object
//    private:
//     void on_signal(_ksq_semaphore* grain) override;
//   };
#pragma once
#include <memory>
#include <span>

#include "neural/framework/tasks/kernel_objects.h"

struct _ksq_thread;

class SignalledTask {
 public:
  SignalledTask() = default;
  virtual ~SignalledTask() = default;
  SignalledTask(const SignalledTask&) = delete;

 protected:
  // `stack_size` is in units of 16 bytes. If several semaphores are signalled, the one that comes first in the list is
  // handled first.
  void spawn(const char* name, int priority, u64 stack_size, std::span<_ksq_semaphore* const> signals);
  void spawn(const char* name, int priority, u64 stack_size, std::initializer_list<_ksq_semaphore*> signals) {
    spawn(name, priority, stack_size, std::span(signals.begin(), signals.size()));
  }
  void end();  // ends the task after its current work, and waits for that; called by other tasks
  void end_after_current_work() {
    is_leaving_ = true;
  }  // called by the task itself: ends it after the current work
  _ksq_thread* task() const { return is_leaving_ ? nullptr : task_; }  // null: no task
  _ksq_semaphore* end_request_semaphore() const { return end_; }
  _ksq_semaphore* ended_semaphore() const { return ended_; }
  std::span<_ksq_semaphore* const> signals() const { return {signals_.get() + 1, signal_count_}; }

 private:
  virtual void on_signal(_ksq_semaphore* semaphore) = 0;
  static void body();
  void run();

  _ksq_thread* task_ = nullptr;
  std::unique_ptr<_ksq_semaphore*[]> signals_;  // the first semaphore ends the task; the list ends with null
  u64 signal_count_ = 0;
  bool is_leaving_ = false;
  const PoolObject<CSemaphorePool> end_, ended_;
};
