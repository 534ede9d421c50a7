// The scheduler's record of a thread.
#pragma once
#include "common/list.h"
#include "kernel/core/context.h"
#include "kernel/core/trace_points.h"
#include "kernel/protocol/thread_state.h"
#include "kernel/scheduler/semaphore_record.h"
#include "kernel/status.h"

// List membership and everything else that affects scheduling may change only while interrupts are masked.
struct _ksq_thread : Link<struct RunList>, Link<struct EventList> {
  KSQ_thread_state kq_state;
  u8 priority;  // the current priority, which may be inherited
  u8 base_priority;
  u8 mode;
  KSQ_status wait_status;  // result of the last wait
  // The object that the thread waits on: an event (any address, used only as an identifier), a semaphore or a lock. In
  // a runnable thread: the event for which it is about to wait, announced so that the thread cannot miss it.
  u64 kq_wait_obj;
  ThreadFrame* context;
  _ksq_semaphore_nub nub;
  void* entry_destination;  // where to copy the next entry of the queue that the thread waits on

  u32 id;  // index in the thread table
  u32 flags;
  const char* name;
  u64 stack_base;
  u64 stack_size;
  u64 inline_values[4];  // thread-specific values of keys 0-3
  u64* values[4];        // blocks of four keys; the first one is inline_values
  void (*exit_callback)(u32 id, void* argument);
  void* exit_argument;
  _ksq_thread* joiner;
  ContextRunTimes* accounting;
  bool is_logging;
};

inline _ksq_thread* const KSQ_THREAD_INIT_THREAD = reinterpret_cast<_ksq_thread*>(4);  // the start-up context
inline _ksq_thread* const KSQ_THREAD_NONE = nullptr;
constexpr u32 kKernelAllocatedStackFlag = 2;  // a bit in `flags`: the kernel has allocated the stack

extern _ksq_thread* _ksq_current_threads[1];
inline _ksq_thread* _ksq_thread_get_current_thread_pointer() { return _ksq_current_threads[0]; }
u32 KSQ_thread_get_current_id();
u32 KSQ_thread_get_id_from_thread_pointer(const _ksq_thread* thread);
