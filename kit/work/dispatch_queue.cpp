#include "kit/work/dispatch_queue.h"

#include "kernel/threads/wait.h"
#include "kit/log.h"

ZLKDispatchQueue::ZLKDispatchQueue(const char* name, u64 stack_size) {
  const auto entry = [](void* queue) { static_cast<ZLKDispatchQueue*>(queue)->run(); };
  thread_ = KSQ_thread_create(name, entry, this, nullptr, stack_size, kKitThreadPriority);
  ZLK_ASSERT(thread_, "nullptr != _pool[i]");
}

ZLKDispatchQueue::~ZLKDispatchQueue() {
  enqueueAndClose();
  ignore(KSQ_thread_join(thread_));
}

void ZLKDispatchQueue::add(Work work, bool closes) {
  {
    const LockGuard lock(lock_);
    if (work && !is_closed_) work_.push_back(std::move(work));
    is_closed_ |= closes;
    __atomic_store_n(&has_new_work_, true, __ATOMIC_RELEASE);
  }
  ignore(_ksq_thread_wakeup_all(this));
}

void ZLKDispatchQueue::run() {
  for (bool is_over = false; !is_over;) {
    wait_until(this, [this] { return __atomic_load_n(&has_new_work_, __ATOMIC_ACQUIRE); });
    std::vector<Work> work;
    {
      const LockGuard lock(lock_);
      work.swap(work_);
      is_over = is_closed_;
      has_new_work_ = false;
    }
    for (Work& piece : work) std::exchange(piece, {})();
  }
}
