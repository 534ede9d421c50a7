// All threads of the framework and of its users. Framework priorities range from 4, the most urgent, to 123.
#pragma once
#include <cstddef>
#include <memory>

#include "kernel/threads/thread.h"
#include "neural/framework/tasks/kernel_objects.h"

class CTaskPool : public CObject {
 public:
  static inline CTaskPool* instance = nullptr;

  CTaskPool(const char* name, CObject* parent, int count);
  ~CTaskPool() override { instance = nullptr; }

  // `stack_size` is in units of 16 bytes. `body` gets its argument from InqTaskArg(), and must call
  // `Terminate(nullptr)` before it returns. `has_default_scheduling` has no effect, since the kernel has only one
  // policy. Returns null if the table is full.
  _ksq_thread* Spawn(const char* name, u64 priority, u64 stack_size, void (*body)(), void* argument,
                     bool has_default_scheduling);
  // Adds a thread that was created without Spawn() to the pool's reports. The thread must never end.
  void Adopt(_ksq_thread* thread);
  // For InqTaskArg() and Terminate(), null means the calling thread.
  void* InqTaskArg(_ksq_thread* thread);
  // Records the time that the thread has used, but does not end it.
  std::nullptr_t Terminate(_ksq_thread* thread);
  const char* AbsoluteLabelGet(_ksq_thread* thread);  // null: the idle task

  void Info(PrintFunction out) const override;
  // Prints the address and the priority of the thread.
  static void print_thread(PrintFunction out, _ksq_thread* thread);
  void List(PrintFunction out, const char* title, bool is_delimited) const;
  // Prints how much time each thread has used since the last report. The unnamed arguments have no effect.
  void RTOSStats(bool, PrintFunction out, const char* title, bool);

 private:
  // Time spent in threads, interrupts and fast interrupts.
  struct RunTimes {
    u64 ticks[3], microseconds[3];
    static RunTimes of(u32 context);
  };
  struct Task {
    bool is_used = false;
    char name[33] = "---";
    u8 priority = 0;  // kernel priority
    _ksq_thread* thread = nullptr;
    u32 thread_id = 0;
    void (*body)() = nullptr;
    void* argument = nullptr;
    RunTimes start{}, checkpoint{};
    u64 interval[3] = {};
    _ksq_semaphore may_start{};  // signalled when the priority is set

    void set_name(const char* text);
  };
  struct EndedThreadRunTimes {  // time used by threads that have ended
    u64 ticks, microseconds;
  };

  static void TaskWrapper(void* task);
  static void TerminateCallback(u32 thread, void* pool);
  // Returns the entry that Spawn() or Adopt() has created for the thread, or null. The lock must be held.
  Task* find(const _ksq_thread* thread);
  void release(Task& task);
  static bool CompareIntervalPercent(const Task& a, const Task& b);
  static void update_usage(Task& task, u64& elapsed, u64& interval);
  static void print_cpu_usage(PrintFunction out, const Task& task, u64 total);

  static constexpr u32 kSystemTaskCount = 6;
  const u32 count_;
  // The first entry describes the kernel's terminator thread, which frees ended threads.
  const std::unique_ptr<Task[]> tasks_;
  const std::unique_ptr<EndedThreadRunTimes[]> used_;
  Task system_[kSystemTaskCount];
  const u64 created_;
  u64 last_report_;    // time of the last report, in microseconds
  _ksq_queue free_{};  // indices of free entries
  mutable _zqm_mutex lock_;
  u32 watermark_ = 0, exchanged_ = 0;
  KSQ_thread_exit_callback ended_;
};

int framework_priority(_ksq_thread* task);
u32 short_address(const void* object);  // returns an object's address in the short form that the reports use
