#include "display/library/scheduler.h"

#include "display/library/log.h"

UPAsynchronousScheduler::UPAsynchronousScheduler(const char* name, u64 stack_size, u32 priority) {
  for (Entry& entry : pool_) free_.append(&entry);
  workloop_.init(name, stack_size, priority);
  command_.init<&UPAsynchronousScheduler::performActions_gated>(*this, workloop_);
}

UPAsynchronousScheduler::~UPAsynchronousScheduler() {
  if (!waiting_.is_empty()) KSQ_abort("%s: argument queue not empty!", __func__);
  _ksq_workloop_destroy(&workloop_);
}

UPAsynchronousScheduler::Entry* UPAsynchronousScheduler::createArgumentEntry() {
  const LockGuard guard(lock_);
  Entry* const entry = free_.first_or_null();
  if (entry)
    free_.remove(entry);
  else
    log_error("%s: ERROR: pool size exhausted\n", __func__);
  return entry;
}

void UPAsynchronousScheduler::log_start_failure(GXVStatus status) {
  log_error("GXV %s: startThreadWithAction failed with 0x%x\n", "startThreadWithActionSync", status);
}

void UPAsynchronousScheduler::queue(Entry& entry) {
  {
    const LockGuard guard(lock_);
    waiting_.append(&entry);
  }
  command_.trigger();
}

void UPAsynchronousScheduler::performActions_gated() {
  for (;;) {
    Entry* entry;
    {
      const LockGuard guard(lock_);
      entry = waiting_.first_or_null();
      if (!entry) return;
      waiting_.remove(entry);
    }
    entry->run(entry->action);
    const LockGuard guard(lock_);
    free_.append(entry);
  }
}
