// Reports about the tasks for the host.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "kernel/power/power.h"
#include "kernel/trace/pulvo.h"
#include "neural/framework/tasks/task_pool.h"

namespace {
// Stands for the number of a kernel thread, which is looked up by the thread's name. Some images do not have all of
// these threads.
constexpr u32 kKernelThreadContext = ~0u;
struct {
  const char* name;
  u32 context;
} constexpr kSystemTaskNames[] = {{"SVC", kExceptionContext},
                                  {"IRQ", kInterruptContext},
                                  {"IDLE", kSleepContext},
                                  {"power", kKernelThreadContext},
                                  {"System Thread", kKernelThreadContext},
                                  {"Terminator", kKernelThreadContext}};

u32 find_thread_context(const char* thread) {
  const LockGuard guard(_ksq_thread_list_lock);
  for (u32 id = 0; id < _ksq_thread_list_size; ++id)
    if (_ksq_thread_list[id] && std::strcmp(_ksq_thread_list[id]->name, thread) == 0) return id;
  return kKernelThreadContext;  // still unknown, since no thread has this name
}

const char* state_name(u64 state) {
  constexpr const char* kNames[] = {"RUNNABLE", "SUSPENDED", "WAITING", "SEMWAIT", "BLOCKED"};
  return state < std::size(kNames) ? kNames[state] : "ENDED";
}
const char* thread_state_name(_ksq_thread* thread) {
  u64 state;
  return thread && KSQ_thread_get_attribute(thread, KSQ_THREAD_STATE, &state) == KSQ_ST_OK ? state_name(state)
                                                                                           : "";
}
u64 now() { return _ksq_timer_ticks_to_us(_ksq_timebase_now()); }
}  // namespace

int framework_priority(_ksq_thread* task) {
  u64 priority = 0;
  ignore(KSQ_thread_get_attribute(task, KSQ_THREAD_BASE_PRIORITY, &priority));
  return static_cast<int>((126 - 2 * priority) & 0xFF);
}
u32 short_address(const void* object) { return static_cast<u32>(reinterpret_cast<u64>(object)); }

CTaskPool::RunTimes CTaskPool::RunTimes::of(u32 context) {
  constexpr u32 kClasses[] = {KSQ_PULVO_EXECUTION, KSQ_PULVO_INTERRUPTS, KSQ_PULVO_FAST_INTERRUPTS};
  RunTimes times;
  for (u32 i = 0; i < std::size(kClasses); ++i) {
    times.ticks[i] = KSQ_pulvo_get_ticks(kClasses[i], context);
    times.microseconds[i] = KSQ_pulvo_get_time(kClasses[i], context);
  }
  return times;
}

void CTaskPool::Info(PrintFunction out) const {
  CObject::Info(out);
  const int free = static_cast<int>(KSQ_queue_count(&free_)), count = static_cast<int>(count_);
  out("  pool = %d\n", count);
  out("  in-use = %d, watermark = %d\n", count - free, static_cast<int>(watermark_));
  out("  free = %d\n", free);
  out("  exchanged = %d\n", static_cast<int>(exchanged_));
  List(out, nullptr, false);
}

void CTaskPool::print_thread(PrintFunction out, _ksq_thread* thread) {
  out("  Thread = %#x, priority = %d\n", short_address(thread), framework_priority(thread));
}

void CTaskPool::List(PrintFunction out, const char* title, bool is_delimited) const {
  if (!out) return;
  if (is_delimited) StringDelimiter(out, title);
  out("        Task       Pri     State         Stack Base        Size          Name\n");
  for (u32 i = 0; i < count_; ++i) {
    const Task& task = tasks_[i];
    if (!task.is_used) continue;
    const u64 stack = task.thread ? task.thread->stack_base : 0;
    const u64 size = task.thread ? task.thread->stack_size : 0;
    out(" %2s | 0x%08x | %3d | %9s | %p %#08x | %s\n", "  ", short_address(task.thread), task.priority,
        thread_state_name(task.thread), reinterpret_cast<const void*>(stack), static_cast<u32>(size),
        task.name);
  }
  if (is_delimited) StringDelimiter(out, nullptr);
}

bool CTaskPool::CompareIntervalPercent(const Task& a, const Task& b) {
  return a.is_used != b.is_used ? a.is_used : a.interval[0] > b.interval[0];
}

void CTaskPool::update_usage(Task& task, u64& elapsed, u64& interval) {
  const RunTimes times = RunTimes::of(task.thread_id);
  for (u32 i = 0; i < std::size(task.interval); ++i)
    task.interval[i] = times.microseconds[i] - task.checkpoint.microseconds[i];
  task.checkpoint = times;
  elapsed += times.microseconds[0] - task.start.microseconds[0];
  interval += task.interval[0];
}

void CTaskPool::print_cpu_usage(PrintFunction out, const Task& task, u64 total) {
  if (!task.interval[0]) return;
  const float share = static_cast<float>(task.interval[0]) * 100 / static_cast<float>(total);
  out("%-30s %-20.4f %-20lld %-20lld %-10lld\n", task.name, static_cast<double>(share),
      static_cast<long long>(task.interval[0]), static_cast<long long>(task.interval[1]),
      static_cast<long long>(task.interval[2]));
}

void CTaskPool::RTOSStats(bool, PrintFunction out, const char* title, bool) {
  if (!out) return;
  StringDelimiter(out, title);
  const u64 time = now(), previous = std::exchange(last_report_, time);
  u64 elapsed = 0, interval = 0;
  const std::unique_ptr<const Task*[]> order(new const Task*[count_]);
  u32 used = 0;
  {
    const CScopedLock guard(&lock_);
    for (u32 i = 1; i < count_; ++i) {
      if (!tasks_[i].is_used) continue;
      update_usage(tasks_[i], elapsed, interval);
      order[used++] = &tasks_[i];
    }
  }
  static_assert(std::size(kSystemTaskNames) == kSystemTaskCount);
  for (u32 i = 0; i < kSystemTaskCount; ++i) {
    const auto& [name, context] = kSystemTaskNames[i];
    system_[i].set_name(name);
    system_[i].thread_id = context == kKernelThreadContext ? find_thread_context(name) : context;
    update_usage(system_[i], elapsed, interval);
  }
  if (!elapsed || !interval) {
    out("totalElapsed %lld or totalElapsedInterval %lld is invalid value\n", static_cast<long long>(elapsed),
        static_cast<long long>(interval));
    StringDelimiter(out, nullptr);
    return;
  }
  std::sort(order.get(), order.get() + used,
            [](const Task* a, const Task* b) { return CompareIntervalPercent(*a, *b); });
  out("CPU num: %d\n", 1);
  out("duty : %u %%\n", KSQ_power_get_duty_cycle());
  out("totalElapsed(from pulvo) %lld, totalElapsedDuringCheckpoint %lld\n", static_cast<long long>(elapsed),
      static_cast<long long>(time - created_));
  out("totalElapsedInterval(from pulvo) %lld, totalElapsedIntervalDuringCheckpoint %lld\n",
      static_cast<long long>(interval), static_cast<long long>(time - previous));
  out("-----------interval------------\n");
  out("%-30s %-20s %-20s %-20s %-10s\n", "Task", "exe_interval(%)", "execution(us)", "interrupt(us)",
      "fiq(us)");
  for (const Task& each : system_) print_cpu_usage(out, each, interval);
  for (u32 i = 0; i < used; ++i) print_cpu_usage(out, *order[i], interval);
  StringDelimiter(out, nullptr);
}
