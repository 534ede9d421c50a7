#include "hub/framework/run_loops/run_loop.h"

#include "kernel/assert.h"
#include "kernel/memory/vm.h"
#include "kernel/threads/wait.h"

constinit RunLoop HMX_main_runloop;

namespace {
constinit RunLoop* first = nullptr;  // only ever grows, at the front
}

void RunLoop::init(const char* name, void* stack, u64 stack_size, u32 priority) {
  KSQ_require(KSQ_workloop_create(this, name, stack, stack_size, priority));
  next_ = __atomic_load_n(&first, __ATOMIC_RELAXED);
  while (!__atomic_compare_exchange_n(&first, &next_, this, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
  }
  has_tasks_.init<&RunLoop::run_task>(this);
  addEventSource(has_tasks_);
}

RunLoop* RunLoop::create(const char* name, void* stack, u64 stack_size, u32 priority) {
  RunLoop* const run_loop = new RunLoop;
  if (stack)
    stack = reinterpret_cast<void*>(_ksq_stack_guard_remap(reinterpret_cast<u64>(stack), stack_size));
  run_loop->init(name, stack, stack_size, priority);
  return run_loop;
}

void RunLoop::addEventSource(KSQ_event_source& source) {
  KSQ_require(_ksq_workloop_add_event_source(this, &source));
}

RunLoop* RunLoop::ofThisThread() {
  RunLoop* loop = __atomic_load_n(&first, __ATOMIC_ACQUIRE);
  while (loop && !loop->isCurrent()) loop = loop->next_;
  return loop;
}

RunLoop& RunLoop::getCurrent() {
  RunLoop* const loop = ofThisThread();
  return loop ? *loop : HMX_main_runloop;
}

void RunLoop::run(RunLoopTask& task) {
  if (isCurrent()) return task.function(task);
  {
    const LockGuard guard(lock_);
    task.next = nullptr;
    *last_link_ = &task;
    last_link_ = &task.next;
  }
  has_tasks_.signal();
}

// The task may wait for others, so those behind it get their turn before it ends.
void RunLoop::run_task() {
  RunLoopTask* task;
  {
    const LockGuard guard(lock_);
    task = first_task_;
    if (!task) return;
    first_task_ = task->next;
    first_task_ ? has_tasks_.signal() : void(last_link_ = &first_task_);
  }
  task->function(*task);
}

// A pass inside another one does not wait, so the waiting is done here, with the gate open for others.
void RunLoop::await_event() {
  if (!KSQ_workloop_in_gate(this)) return;
  const u32 depth = _ksq_workloop_gate_release_all(this);
  ignore(KSQ_semaphore_wait(&wakeup));
  for (u32 i = 0; i < depth; ++i) _ksq_workloop_gate_enter(this);
}

void Outcome::set() {
  RunLoop* const waiting = waiting_;
  is_set_ = true;
  if (!waiting)
    ignore(_ksq_thread_wakeup_all(this));
  else if (!waiting->isCurrent())
    ignore(KSQ_semaphore_signal(&waiting->wakeup));
}

void Outcome::wait() {
  const auto is_set = [this] { return is_set_; };
  waiting_ ? waiting_->runUntil(is_set) : wait_until(this, is_set);
}
