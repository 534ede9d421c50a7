#include "neural/framework/tasks/mutex.h"

#include "kernel/threads/thread.h"

void zqm_mutex_take(_zqm_mutex* mutex) {
  KSQ_status status;
  do status = KSQ_lock_lock(&mutex->lock);
  while (KSQ_ST_IS_ERROR(status));  // repeats the wait if it was interrupted
  if (status == KSQ_ST_ALREADY_OWNED) ++mutex->recursion;
}

void zqm_mutex_give(_zqm_mutex* mutex) {
  if (KSQ_lock_owner(&mutex->lock) != _ksq_thread_get_current_thread_pointer()) return;
  if (mutex->recursion)
    --mutex->recursion;
  else
    ignore(KSQ_lock_unlock(&mutex->lock));
}
