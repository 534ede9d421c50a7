#include "hub/framework/run_loops/run_loop.h"

#include "kernel/assert.h"
#include "kernel/threads/wait.h"

constinit RunLoop HMX_main_runloop;

namespace {
constinit RunLoop* first_run_loop = nullptr;  // run loops are added at the front and never removed
}

void RunLoop::init(const char* name, void* stack, u64 stack_size, u32 priority) {
  KSQ_require(KSQ_workloop_create(this, name, stack, stack_size, priority));
  next_ = __atomic_load_n(&first_run_loop, __ATOMIC_RELAXED);
  while (!__atomic_compare_exchange_n(&first_run_loop, &next_, this, false, __ATOMIC_RELEASE,
                                      __ATOMIC_RELAXED)) {
  }
  has_tasks_.init<&RunLoop::run_task>(this);
  addEventSource(has_tasks_);
}

RunLoop* RunLoop::create(const char* name, void* stack, u64 stack_size, u32 priority) {
  RunLoop* const run_loop = new RunLoop;
  run_loop->init(name, stack, stack_size, priority);
  return run_loop;
}

void RunLoop::addEventSource(KSQ_event_source& source) {
  KSQ_require(_ksq_workloop_add_event_source(this, &source));
}

RunLoop* RunLoop::of_current_thread() {
  RunLoop* loop = __atomic_load_n(&first_run_loop, __ATOMIC_ACQUIRE);
  while (loop && !loop->is_current()) loop = loop->next_;
  return loop;
}

RunLoop& RunLoop::getCurrent() {
  RunLoop* const loop = of_current_thread();
  return loop ? *loop : HMX_main_runloop;
}

void RunLoop::run(RunLoopTask& task) {
  if (is_current()) return task.function(task);
  {
    const LockGuard guard(lock_);
    task.next = nullptr;
    *last_link_ = &task;
    last_link_ = &task.next;
  }
  has_tasks_.signal();
}

bool RunLoop::may_begin(const RunLoopTask& task) const {
  return !is_waiting_ || task.kind == RunLoopTask::synchronous_call ||
         (task.kind == RunLoopTask::event && !is_in_event_);
}

RunLoopTask* RunLoop::remove_next_task() {
  const LockGuard guard(lock_);
  RunLoopTask** link = &first_task_;
  while (*link && !may_begin(**link)) link = &(*link)->next;
  RunLoopTask* const task = *link;
  if (!task) return nullptr;
  *link = task->next;
  if (!*link) last_link_ = link;
  return task;
}

// Runs a single task. Other events are handled between two tasks, so that many tasks do not block them.
bool RunLoop::run_task() {
  RunLoopTask* const task = remove_next_task();
  if (!task) return false;
  const bool was_in_event = std::exchange(is_in_event_, is_in_event_ || task->kind == RunLoopTask::event);
  task->function(*task);
  is_in_event_ = was_in_event;
  return true;
}

void RunLoop::run_pending_events() {
  bool is_over = false;
  runUntil([&] { return std::exchange(is_over, true); });
}

// Waits for the next event if runUntil() was called by an action of this run loop, because _ksq_workloop_run() does not
// wait in that case. Opens the run loop's gate for other threads during that time.
void RunLoop::await_event() {
  if (!KSQ_workloop_in_gate(this)) return;
  const u32 depth = _ksq_workloop_gate_release_all(this);
  ignore(KSQ_semaphore_wait(&wakeup));
  for (u32 i = 0; i < depth; ++i) _ksq_workloop_gate_enter(this);
}

void Completion::set() {
  RunLoop* const waiting = waiting_;
  is_set_ = true;
  if (!waiting)
    ignore(_ksq_thread_wakeup_all(this));
  else if (!waiting->is_current())
    ignore(KSQ_semaphore_signal(&waiting->wakeup));
}

void Completion::wait() {
  const auto is_set = [this] { return is_set_; };
  if (waiting_)
    waiting_->runUntil(is_set);
  else
    wait_until(this, is_set);
}
