#include "kernel/assert.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread_list.h"

KSQ_queue_event_source _ksq_terminator_source;
void (*_ksq_thread_reclaim_hook)(_ksq_thread* thread) = nullptr;

namespace {
constexpr u32 kTerminatorPriority = 63;
KSQ_workloop terminator;
_ksq_thread* ended;  // the thread that is being freed

// The event for which a thread waits in KSQ_thread_join.
const void* join_event(const _ksq_thread* joiner) { return &joiner->exit_callback; }

void reclaim_threads(void*, void*) {
  _ksq_thread* const thread = ended;
  // Waits until the ended thread is suspended.
  while (thread->kq_state == KSQ_THRSTATE_RUNNABLE) KSQ_scheduler_pause(1000);
  if (_ksq_thread_reclaim_hook) _ksq_thread_reclaim_hook(thread);
  const _ksq_thread* joiner;
  {
    const LockGuard lock(_ksq_thread_list_lock);
    const u32 id = thread->id;
    const auto exit_callback = thread->exit_callback;
    void* const exit_argument = thread->exit_argument;
    joiner = thread->joiner;
    _ksq_thread_list[id] = nullptr;
    _ksq_thread_free(thread);
    if (exit_callback) exit_callback(id, exit_argument);
  }
  if (joiner) ignore(_ksq_thread_wakeup_all(join_event(joiner)));
}
}  // namespace

KSQ_status _ksq_terminator_once_init() {
  if (_ksq_terminator_source.enabled) return KSQ_ST_OK;
  return _ksq_queue_event_source_init(&_ksq_terminator_source, 1, &ended, reclaim_threads, nullptr);
}

KSQ_status KSQ_terminator_thread_init(void* stack_base, u64 stack_size, u32 priority) {
  KSQ_status status = KSQ_workloop_create(&terminator, "Terminator", stack_base, stack_size, priority);
  if (status == KSQ_ST_OK) status = _ksq_terminator_once_init();
  return status == KSQ_ST_OK ? _ksq_workloop_add_event_source(&terminator, &_ksq_terminator_source) : status;
}

KSQ_status _ksq_terminator_enqueue(_ksq_thread* thread) {
  if (!_ksq_terminator_source.owner) return KSQ_ST_NOT_READY;
  const KSQ_status status = KSQ_queue_add(&_ksq_terminator_source.queue, &thread);
  return status == KSQ_ST_OK ? _ksq_event_source_signal(&_ksq_terminator_source) : status;
}

KSQ_status _ksq_thread_terminate_self() {
  _ksq_thread* const self = _ksq_current_threads[0];
  if (self == KSQ_THREAD_INIT_THREAD) return KSQ_ST_NO_DEVICE;
  // Lets this thread suspend itself before the terminator runs.
  _ksq_thread_set_base_priority(self, kTerminatorPriority);
  const KSQ_status st = _ksq_terminator_enqueue(self);
  KSQ_ASSERT(KSQ_ST_OK == st, "KSQ_ST_OK == st", st, 0);
  return st == KSQ_ST_OK ? KSQ_thread_set_attribute(self, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED) : st;
}

KSQ_status KSQ_thread_join(_ksq_thread* thread) {
  _ksq_thread* const self = _ksq_current_threads[0];
  if (!thread || thread == self) return KSQ_ST_OK;
  {
    const LockGuard lock(_ksq_thread_list_lock);
    if (!_ksq_thread_is_listed(thread) || thread->joiner) return KSQ_ST_OK;
    thread->joiner = self;
    ignore(KSQ_thread_set_attribute(self, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(join_event(self))));
  }
  ignore(KSQ_thread_set_attribute(self, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
  const KSQ_status status = self->wait_status;
  if (status == KSQ_ST_OK) return status;
  const LockGuard lock(_ksq_thread_list_lock);
  if (_ksq_thread_is_listed(thread) && thread->joiner == self) thread->joiner = nullptr;
  return status;
}
