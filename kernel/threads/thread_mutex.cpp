#include "kernel/assert.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/thread.h"

bool mtx_is_owner(const mtx_t* mutex) {
  return KSQ_lock_owner(&mutex->lock) == _ksq_thread_get_current_thread_pointer();
}

int mtx_init(mtx_t* mutex, int type) {
  KSQ_CHECK((type & mtx_timed) == 0, "(type & mtx_timed) == 0");
  KSQ_CHECK(type == mtx_plain || type == (mtx_plain | mtx_recursive),
            "(type == mtx_plain) || (type == (mtx_plain | mtx_recursive)) || (type == (mtx_timed)) || "
            "(type == (mtx_timed | mtx_recursive))");
  KSQ_lock_init(&mutex->lock);
  mutex->recursion = type & mtx_recursive ? 0 : mtx_t::kNonRecursive;
  return thrd_success;
}

void _ksq_mtx_init_plain(mtx_t* mutex) { mtx_init(mutex, mtx_plain); }

int mtx_lock(mtx_t* mutex) {
  const KSQ_status status = KSQ_lock_lock(&mutex->lock);
  if (KSQ_ST_IS_ERROR(status)) return thrd_error;
  if (mutex->recursion == mtx_t::kNonRecursive) return status == KSQ_ST_OK ? thrd_success : thrd_error;
  KSQ_ASSERT(mutex->recursion < 1000000, "mtx->recursion < 1000000");
  ++mutex->recursion;
  return thrd_success;
}

int mtx_unlock(mtx_t* mutex) {
  if (!mtx_is_owner(mutex)) return thrd_error;
  if (mutex->recursion != mtx_t::kNonRecursive && --mutex->recursion > 0) return thrd_success;
  return KSQ_lock_unlock(&mutex->lock) == KSQ_ST_OK ? thrd_success : thrd_error;
}

void call_once(once_flag* flag, void (*function)()) {
  KSQ_ASSERT(flag != nullptr, "flag != NULL");
  if (__atomic_load_n(&flag->called, __ATOMIC_ACQUIRE)) return;
  mtx_lock(&flag->mutex);
  if (!flag->called) {
    function();
    __atomic_store_n(&flag->called, 1, __ATOMIC_RELEASE);
  }
  mtx_unlock(&flag->mutex);
  KSQ_ASSERT(flag->called, "flag->called == true");
}
