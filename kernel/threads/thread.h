// Threads and the scheduler. The highest-priority runnable thread runs until it blocks or a higher one becomes
// runnable; there is no time slicing and no idle thread. The start-up context becomes a thread when main() creates one
// with stack size 0.
#pragma once
#include "kernel/scheduler/lock.h"
#include "kernel/scheduler/switching.h"
#include "kernel/scheduler/thread_record.h"

extern _ksq_thread** _ksq_thread_list;  // guarded by _ksq_thread_list_lock; free slots are null
extern u32 _ksq_thread_list_size;
extern _ksq_lock _ksq_thread_list_lock;

// When `entry` returns, the thread ends. This requires the terminator (terminator.h); without it, the image stops.
// Priorities are 1 to 62. Returns null on failure.
//
// If `stack_base` is null, the kernel allocates the stack. An overflow of this stack stops the image. A stack that the
// caller provides is protected like this only if it consists of whole pages; otherwise, an overflow overwrites the
// memory below it. If `stack_size` is 0, the calling start-up context becomes the thread and `entry` is ignored.
_ksq_thread* KSQ_thread_create(const char* name, void (*entry)(void*), void* argument, void* stack_base,
                               u64 stack_size, u32 priority);
// Waits until the thread has ended. By design, only one thread can wait for another: if a second one calls this function, it
// returns KSQ_ST_OK at once, although the thread may still run.
KSQ_status KSQ_thread_join(_ksq_thread* thread);
void KSQ_scheduler_pause(s64 microseconds);

enum KSQ_thread_attribute : u32 {
  KSQ_THREAD_IDENTITY = 0,  // the value by which KSQ_lock_owner identifies the thread
  KSQ_THREAD_STACK_BASE = 1,
  KSQ_THREAD_STACK_SIZE = 2,
  KSQ_THREAD_STACK_USED = 3,  // high-water mark of the stack, in bytes
  KSQ_THREAD_BASE_PRIORITY = 4,
  KSQ_THREAD_PRIORITY = 5,
  KSQ_THREAD_STATE = 6,
  KSQ_THREAD_WAIT_OBJECT = 7,
  KSQ_THREAD_NAME = 8,
  KSQ_THREAD_MODE = 9,
  // The following attributes can only be set when the thread is created.
  KSQ_THREAD_EXIT_CALLBACK = 10,  // the value is a KSQ_thread_exit_callback*
  KSQ_THREAD_SCHEDULING = 11,     // ignored
  KSQ_THREAD_CORE = 13,           // ignored
};
struct KSQ_thread_exit_callback {
  void (*function)(u32 id, void* argument);
  void* argument;
};
_ksq_thread* KSQ_thread_create_with_attributes(const char* name, void (*entry)(void*), void* argument,
                                               void* stack_base, u64 stack_size, u32 priority, u32 count,
                                               const u32* attributes, const u64* values);
// A null `thread` means the caller. Only state, wait object and mode can be set; the base priority has its own function.
KSQ_status KSQ_thread_get_attribute(_ksq_thread* thread, u32 attribute, u64* value);
KSQ_status KSQ_thread_set_attribute(_ksq_thread* thread, u32 attribute, u64 value);

_ksq_thread* _ksq_thread_from_id(u32 id);  // call with the thread-list lock held or interrupts masked

void _ksq_scheduler_init();  // creates the statically declared threads
// Reserves slots in the thread list. Optional, since the list also grows when threads are created.
KSQ_status KSQ_thread_preallocate_thread_lists(u32 count);
inline void _ksq_scheduler_init_quantum(u32, u32) {}  // has no effect, since there is no time slicing

// A thread that _ksq_scheduler_init creates: TABLE_RECORD(_ksq_threads) const _ksq_static_thread ...
struct _ksq_static_thread {
  const char* name;
  void (*entry)(void*);
  void* argument;
  void* stack_base;
  u64 stack_size;
  u8 priority;
};
static_assert(sizeof(void*) != 8 || sizeof(_ksq_static_thread) == 48);
