#include "hub/framework/run_loops/run_loop.h"

#include "kernel/assert.h"
#include "kernel/host/crashlog.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/page.h"
#include "kernel/memory/vm.h"
#include "kernel/threads/wait.h"

constinit RunLoop HMX_main_runloop;

namespace {
constinit RunLoop* first = nullptr;  // only ever grows, at the front
constinit u32 count = 0;
}  // namespace

void RunLoop::init(const char* name, void* stack, u64 stack_size, u32 priority) {
  if (!stack) stack = aligned_alloc(kPageSize, stack_size = round_up(stack_size, kPageSize));
  stack = reinterpret_cast<void*>(_ksq_stack_guard_remap(reinterpret_cast<u64>(stack), stack_size));
  KSQ_require(KSQ_workloop_create(this, name, stack, stack_size, priority));
  bit_ = u64{1} << __atomic_fetch_add(&count, 1, __ATOMIC_RELAXED);
  next_ = __atomic_load_n(&first, __ATOMIC_RELAXED);
  while (!__atomic_compare_exchange_n(&first, &next_, this, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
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

// One in each pass, so that a crowd of them does not keep others waiting.
bool RunLoop::run_task() {
  RunLoopTask* task;
  {
    const LockGuard guard(lock_);
    task = first_task_;
    if (!task) return false;
    first_task_ = task->next;
    if (!first_task_) last_link_ = &first_task_;
  }
  task->function(*task);
  return true;
}

// Directly, or through others.
bool RunLoop::has_called(const RunLoop& other) const {
  for (const RunLoop* loop = __atomic_load_n(&first, __ATOMIC_ACQUIRE); loop; loop = loop->next_)
    if (called_ & loop->bit_ && (loop == &other || loop->has_called(other))) return true;
  return false;
}

// Two that may wait for each other stand still when they do so at once, which hardly ever happens. So it is enough that both
// have done it.
void RunLoop::expect_call() {
  RunLoop* const caller = ofThisThread();
  if (!caller || caller->called_ & bit_) return;
  if (has_called(*caller)) KSQ_abort("%s and %s wait for each other", caller->thread->name, thread->name);
  caller->called_ |= bit_;
}

// A pass inside another one does not wait, so the waiting is done here, with the gate open for others.
void RunLoop::await_event() {
  if (!KSQ_workloop_in_gate(this)) return;
  const u32 depth = _ksq_workloop_gate_release_all(this);
  ignore(KSQ_semaphore_wait(&wakeup));
  for (u32 i = 0; i < depth; ++i) _ksq_workloop_gate_enter(this);
}

void Outcome::set() {
  is_set_ = true;
  ignore(_ksq_thread_wakeup_all(this));
}
void Outcome::wait() {
  wait_until(this, [this] { return is_set_; });
}
