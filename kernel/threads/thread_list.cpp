#include "kernel/threads/thread_list.h"

#include <algorithm>

#include "kernel/core/interrupts.h"
#include "kernel/memory/malloc.h"

_ksq_thread** _ksq_thread_list = nullptr;
u32 _ksq_thread_list_size = 0;
constinit _ksq_lock _ksq_thread_list_lock;

namespace {
constexpr u32 kListGrowth = 8;

KSQ_status grow_thread_list(u32 size) {
  if (size <= _ksq_thread_list_size) return KSQ_ST_OK;
  _ksq_thread** const list = static_cast<_ksq_thread**>(calloc(size, sizeof(_ksq_thread*)));
  if (!list) return KSQ_ST_NO_MEMORY;
  _ksq_thread** const old = _ksq_thread_list;
  std::copy_n(old, _ksq_thread_list_size, list);
  {
    const UnmeasuredInterruptGuard guard;  // some readers mask interrupts instead of taking the lock
    _ksq_thread_list = list;
    _ksq_thread_list_size = size;
  }
  free(old);
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status _ksq_thread_enlist(_ksq_thread* thread) {
  const LockGuard lock(_ksq_thread_list_lock);
  u32 id = 0;
  while (_ksq_thread_from_id(id)) ++id;
  if (id == _ksq_thread_list_size)
    if (const KSQ_status status = grow_thread_list(id + kListGrowth); status != KSQ_ST_OK) return status;
  thread->id = thread->accounting->context = id;
  _ksq_thread_list[id] = thread;
  return KSQ_ST_OK;
}

bool _ksq_thread_is_listed(const _ksq_thread* thread) {
  return std::find(_ksq_thread_list, _ksq_thread_list + _ksq_thread_list_size, thread) !=
         _ksq_thread_list + _ksq_thread_list_size;
}

KSQ_status KSQ_thread_preallocate_thread_lists(u32 count) {
  const LockGuard lock(_ksq_thread_list_lock);
  return grow_thread_list(count);
}

_ksq_thread* _ksq_thread_from_id(u32 id) {
  return id < _ksq_thread_list_size ? _ksq_thread_list[id] : nullptr;
}
