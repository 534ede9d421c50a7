#include "kernel/assert.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/thread.h"

int cnd_init(cnd_t* condition) {
  KSQ_ASSERT(condition != nullptr, "cond != NULL");
  return thrd_success;
}

void cnd_destroy(cnd_t* condition) { KSQ_ASSERT(condition != nullptr, "cond != NULL"); }

int cnd_wait(cnd_t* condition, mtx_t* mutex) {
  if (!mtx_is_owner(mutex)) return thrd_error;
  // The wait is announced before the mutex is released, so that no signal is lost.
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(condition)));
  const u32 recursion = mutex->recursion;
  if (recursion != mtx_t::kNonRecursive) mutex->recursion = 0;
  ignore(KSQ_lock_unlock(&mutex->lock));
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
  if (KSQ_lock_lock(&mutex->lock) != KSQ_ST_OK) return thrd_error;
  mutex->recursion = recursion;
  return thrd_success;
}

int cnd_signal(cnd_t* condition) {
  ignore(_ksq_thread_wakeup_one(condition));
  return thrd_success;
}

int cnd_broadcast(cnd_t* condition) {
  ignore(_ksq_thread_wakeup_all(condition));
  return thrd_success;
}
