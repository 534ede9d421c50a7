#include "neural/framework/tasks/task_pool.h"

#include <cstring>

#include "kernel/assert.h"
#include "kernel/threads/terminator.h"

namespace {
constexpr u64 kStackAlignment = 16, kTerminatorThreadStackSize = 4096;
constexpr u8 kTerminatorThreadPriority = 62;
constexpr const char *kIdleTaskName = "IDLETASK", *kNoTaskName = "---";

constexpr u8 kernel_priority(u64 priority) { return static_cast<u8>(63 - (priority >> 1)); }
}  // namespace

void CTaskPool::Task::set_name(const char* text) {
  std::strncpy(name, text, sizeof name - 1);
  name[sizeof name - 1] = 0;
}

CTaskPool::CTaskPool(const char* name, CObject* parent, int count)
    : CObject(name, parent),
      count_(static_cast<u32>(count)),
      tasks_(new Task[count_]),
      used_(new EndedThreadRunTimes[count_]()),
      created_(_ksq_timer_ticks_to_us(_ksq_timebase_now())),
      last_report_(created_),
      ended_{TerminateCallback, this} {
  KSQ_require(KSQ_queue_init(&free_, count_ - 1, sizeof(u32)));
  for (u32 i = 1; i < count_; ++i) ignore(KSQ_queue_try_add(&free_, &i));

  Task& terminator = tasks_[0];
  terminator.is_used = true;
  terminator.set_name("TASKTERMINATOR");
  terminator.priority = kTerminatorThreadPriority;
  instance = this;
  if (!_ksq_terminator_source.owner)  // the image may already have a terminator
    KSQ_require(KSQ_terminator_thread_init(nullptr, kTerminatorThreadStackSize, kTerminatorThreadPriority));
  terminator.thread = _ksq_terminator_source.owner->thread;
}

_ksq_thread* CTaskPool::Spawn(const char* name, u64 priority, u64 stack_size, void (*body)(), void* argument,
                              bool has_default_scheduling) {
  u32 index;
  if (std::strcmp(name, kIdleTaskName) == 0 || KSQ_queue_try_remove(&free_, &index) != KSQ_ST_OK)
    return nullptr;
  const u8 kernels = kernel_priority(priority);
  if (kernels < 2 || kernels > 61) CLogger::Print("ERROR: Requested thread priority %d\n", kernels);

  Task& task = tasks_[index];
  {
    const CScopedLock guard(&lock_);
    watermark_ = std::max(watermark_, count_ - KSQ_queue_count(&free_));
    task.set_name(name);
    task.priority = kernels;
    task.body = body;
    task.argument = argument;
    task.is_used = true;
  }
  constexpr u32 kAttributes[] = {KSQ_THREAD_EXIT_CALLBACK, KSQ_THREAD_SCHEDULING, KSQ_THREAD_CORE};
  const u64 values[] = {reinterpret_cast<u64>(&ended_), !has_default_scheduling, ~u64{0}};
  _ksq_thread* const thread = KSQ_thread_create_with_attributes(
      task.name, TaskWrapper, &task, nullptr, stack_size * kStackAlignment, 1, 3, kAttributes, values);
  if (!thread) {
    release(task);
    return nullptr;
  }
  task.thread = thread;
  task.thread_id = KSQ_thread_get_id_from_thread_pointer(thread);
  _ksq_thread_set_base_priority(thread, kernels);
  ignore(KSQ_semaphore_signal(&task.may_start));  // the task may end in this call, which clears task.thread
  return thread;
}

void CTaskPool::Adopt(_ksq_thread* thread) {
  u32 index;
  if (KSQ_queue_try_remove(&free_, &index) != KSQ_ST_OK) return;
  const CScopedLock guard(&lock_);
  watermark_ = std::max(watermark_, count_ - KSQ_queue_count(&free_));
  Task& task = tasks_[index];
  task.set_name(thread->name);
  task.priority = thread->base_priority;
  task.thread = thread;
  task.thread_id = thread->id;
  task.start = task.checkpoint = RunTimes::of(thread->id);
  task.is_used = true;
}

void CTaskPool::TaskWrapper(void* argument) {
  Task& task = *static_cast<Task*>(argument);
  ignore(KSQ_semaphore_wait(&task.may_start));
  task.start = task.checkpoint = RunTimes::of(task.thread_id);
  task.body();
}

void CTaskPool::release(Task& task) {
  const CScopedLock guard(&lock_);
  task.is_used = false;
  task.set_name(kNoTaskName);
  task.thread = nullptr;
  task.argument = nullptr;
  const u32 index = static_cast<u32>(&task - tasks_.get());
  ignore(KSQ_queue_try_add(&free_, &index));
}

void CTaskPool::TerminateCallback(u32 thread, void* argument) {
  CTaskPool& pool = *static_cast<CTaskPool*>(argument);
  for (u32 i = 1; i < pool.count_; ++i) {
    Task& task = pool.tasks_[i];
    if (!task.is_used || !task.thread || task.thread_id != thread) continue;
    ++pool.exchanged_;
    return pool.release(task);
  }
}

CTaskPool::Task* CTaskPool::find(const _ksq_thread* thread) {
  if (!thread) thread = _ksq_thread_get_current_thread_pointer();
  for (u32 i = 1; i < count_; ++i)
    if (tasks_[i].is_used && tasks_[i].thread == thread) return &tasks_[i];
  return nullptr;
}

void* CTaskPool::InqTaskArg(_ksq_thread* thread) {
  const CScopedLock guard(&lock_);
  const Task* const task = find(thread);
  return task ? task->argument : nullptr;
}

std::nullptr_t CTaskPool::Terminate(_ksq_thread* thread) {
  const CScopedLock guard(&lock_);
  if (const Task* const task = find(thread)) {
    const RunTimes now = RunTimes::of(task->thread_id);
    EndedThreadRunTimes& used = used_[task - tasks_.get()];
    used.ticks += now.ticks[0] - task->start.ticks[0];
    used.microseconds += now.microseconds[0] - task->start.microseconds[0];
  }
  return nullptr;
}

const char* CTaskPool::AbsoluteLabelGet(_ksq_thread* thread) {
  if (!thread) return kIdleTaskName;
  const CScopedLock guard(&lock_);
  const Task* const task = find(thread);
  return task ? task->name : nullptr;
}
