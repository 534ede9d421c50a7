// Runs work later, one function after the other, on a separate thread that may wait for workloops.
#pragma once
#include <functional>
#include <vector>

#include "kernel/scheduler/lock.h"
#include "kernel/threads/thread.h"
#include "kit/work/workloop.h"

class ZLKDispatchQueue : public ZLKObject {
  KIT_CLASS(ZLKDispatchQueue, ZLKObject);

 public:
  using Work = std::function<void()>;
  explicit ZLKDispatchQueue(const char* name, u64 stack_size = kKitStackSize);
  ~ZLKDispatchQueue() override;  // waits for all queued work

  void enqueue(Work work) { add(std::move(work), false); }
  void enqueueAndClose(Work work = nullptr) { add(std::move(work), true); }  // no further work is accepted

 private:
  void add(Work work, bool closes);
  void run();

  _ksq_lock lock_;
  std::vector<Work> work_;  // protected by `lock_`, as are the two flags
  bool is_closed_ = false;
  bool has_new_work_ = false;
  _ksq_thread* thread_;
};
