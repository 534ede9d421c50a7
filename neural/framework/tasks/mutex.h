// The framework's recursive mutex.
#pragma once
#include "kernel/scheduler/lock.h"

struct _zqm_mutex {
  _ksq_lock lock;
  u64 recursion = 0;  // number of additional locks by the owner
};

void zqm_mutex_take(_zqm_mutex* mutex);
void zqm_mutex_give(_zqm_mutex* mutex);  // has no effect for threads other than the owner

class CScopedLock {
 public:
  explicit CScopedLock(_zqm_mutex* mutex) : mutex_(mutex) { zqm_mutex_take(mutex); }
  ~CScopedLock() { zqm_mutex_give(mutex_); }
  CScopedLock(const CScopedLock&) = delete;

 private:
  _zqm_mutex* const mutex_;
};
