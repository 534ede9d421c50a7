#include "neural/framework/tasks/signalled_task.h"

#include <algorithm>

#include "neural/framework/tasks/task_pool.h"

void SignalledTask::spawn(const char* name, int priority, u64 stack_size,
                          std::span<_ksq_semaphore* const> signals) {
  signal_count_ = signals.size();
  signals_.reset(new _ksq_semaphore*[signal_count_ + 2]);
  signals_[0] = end_;
  *std::copy(signals.begin(), signals.end(), &signals_[1]) = nullptr;
  task_ = CTaskPool::instance->Spawn(name, static_cast<u64>(priority), stack_size, body, this, true);
  ZQM_ASSERT(task_);
}

void SignalledTask::body() {
  static_cast<SignalledTask*>(CTaskPool::instance->InqTaskArg(nullptr))->run();
  CTaskPool::instance->Terminate(nullptr);
}

void SignalledTask::run() {
  while (!is_leaving_) {
    _ksq_semaphore* which = nullptr;
    if (KSQ_ST_IS_ERROR(KSQ_semaphore_wait_multiple(&which, signals_.get()))) continue;
    if (which == end_) break;
    on_signal(which);
  }
  ignore(KSQ_semaphore_signal(ended_));  // the object may be destroyed from here on
}

void SignalledTask::end() {
  if (!task_) return;
  ignore(KSQ_semaphore_signal(end_));
  wait_for_signal(ended_);
  task_ = nullptr;
}
