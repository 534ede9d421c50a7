// The base of objects that have a task of their own, which waits for any of some semaphores and calls them back.
//
//   class Miller : SignalledTask {
//    public:
//     Miller() { spawn("miller", 20, 100, {grain_}); }
//     ~Miller() override { end(); }  // first, while the task still finds a miller
//    private:
//     void signalled(_ksq_semaphore* grain) override;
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
  // The stack has 16 times that many bytes. Of several signals the first in the list is served first.
  void spawn(const char* name, int priority, u64 stack_size, std::span<_ksq_semaphore* const> signals);
  void spawn(const char* name, int priority, u64 stack_size, std::initializer_list<_ksq_semaphore*> signals) {
    spawn(name, priority, stack_size, std::span(signals.begin(), signals.size()));
  }
  void end();                           // after what it is doing; by another task
  void leave() { is_leaving_ = true; }  // the same, by the task itself
  _ksq_thread* task() const { return is_leaving_ ? nullptr : task_; }  // null: there is none
  _ksq_semaphore* end_signal() const { return end_; }
  _ksq_semaphore* ended_signal() const { return ended_; }
  std::span<_ksq_semaphore* const> signals() const { return {signals_.get() + 1, signal_count_}; }

 private:
  virtual void signalled(_ksq_semaphore* semaphore) = 0;
  static void body();
  void run();

  _ksq_thread* task_ = nullptr;
  std::unique_ptr<_ksq_semaphore*[]> signals_;  // the first ends it, null is the last
  u64 signal_count_ = 0;
  bool is_leaving_ = false;
  const Pooled<CSemaphorePool> end_, ended_;
};
