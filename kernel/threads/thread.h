// Threads and the scheduler. The highest-priority runnable thread runs until it blocks or a higher one becomes
// runnable; there is no time slicing and no idle thread. The start-up context becomes a thread when `main`
// creates one with stack size 0.
#pragma once
#include "common/list.h"
#include "kernel/core/context.h"
#include "kernel/protocol/thread_state.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/nub_manager.h"

struct AccountingBlock;  // kernel/trace/pulvo.h

// List membership and everything else that affects scheduling may change only while interrupts are masked.
struct _ksq_thread : Link<struct RunList>, Link<struct EventList> {
  KSQ_thread_state kq_state;
  u8 priority;  // current, after inheritance
  u8 base_priority;
  u8 mode;
  KSQ_status wait_status;  // result of the last wait
  // What the thread waits on: an event (any address, used only as an identifier), a semaphore or a lock. In a runnable
  // thread: the event for which it has announced a wait.
  u64 kq_wait_obj;
  ThreadFrame* context;
  _ksq_semaphore_nub nub;
  void* wanted_entry;  // where to copy the next entry of the queue that the thread waits on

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
  AccountingBlock* accounting;
  bool is_logging;
};

inline _ksq_thread* const KSQ_THREAD_INIT_THREAD = reinterpret_cast<_ksq_thread*>(4);  // the start-up context
inline _ksq_thread* const KSQ_THREAD_NONE = nullptr;
constexpr u32 kKernelAllocatedStack = 2;  // in `flags`

extern _ksq_thread* _ksq_current_threads[1];

extern _ksq_thread** _ksq_thread_list;  // guarded by _ksq_thread_list_lock; free slots are null
extern u32 _ksq_thread_list_size;
extern _ksq_lock _ksq_thread_list_lock;

// If `stack_base` is null, the kernel allocates the stack. If `stack_size` is 0, the calling start-up context becomes the
// thread and `entry` is ignored. Priorities are 1 to 62. Returns null on failure.
_ksq_thread* KSQ_thread_create(const char* name, void (*entry)(void*), void* argument, void* stack_base,
                               u64 stack_size, u32 priority);
KSQ_status KSQ_thread_join(_ksq_thread* thread);  // waits until it has ended
void KSQ_thread_yield();                          // to other runnable threads of the same priority
void KSQ_scheduler_pause(s64 microseconds);

enum KSQ_thread_attribute : u32 {
  KSQ_THREAD_IDENTITY = 0,  // as returned by KSQ_lock_owner
  KSQ_THREAD_STACK_BASE = 1,
  KSQ_THREAD_STACK_SIZE = 2,
  KSQ_THREAD_STACK_USED = 3,  // high-water mark
  KSQ_THREAD_BASE_PRIORITY = 4,
  KSQ_THREAD_PRIORITY = 5,
  KSQ_THREAD_STATE = 6,
  KSQ_THREAD_WAIT_OBJECT = 7,
  KSQ_THREAD_NAME = 8,
  KSQ_THREAD_MODE = 9,
  // At creation only
  KSQ_THREAD_EXIT_CALLBACK = 10,  // KSQ_thread_exit_callback*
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
void _ksq_thread_set_base_priority(_ksq_thread* thread, u32 priority);

inline _ksq_thread* _ksq_thread_get_current_thread_pointer() { return _ksq_current_threads[0]; }
u32 KSQ_thread_get_current_id();
u32 KSQ_thread_get_id_from_thread_pointer(const _ksq_thread* thread);
_ksq_thread* _ksq_thread_from_id(u32 id);  // with the thread-list lock held or interrupts masked

// To wait for an event without missing it, use wait_until in kernel/threads/wait.h.
KSQ_status _ksq_thread_wakeup_one(const void* wait_object);  // KSQ_ST_NOTHING_TO_DO: no thread waited
KSQ_status _ksq_thread_wakeup_all(const void* wait_object);

void _ksq_scheduler_init();  // creates the statically declared threads
// Optional set-up: reserves slots in the thread list. The quantum is ignored, since there is no time slicing.
KSQ_status KSQ_thread_preallocate_thread_lists(u32 count);
inline void _ksq_scheduler_init_quantum(u32, u32) {}

void _ksq_reschedule();                    // call after a change that may let another thread run
bool _ksq_scheduler_disable_preemption();  // returns whether it was already disabled
void _ksq_scheduler_enable_preemption(bool previous);
bool _ksq_scheduler_preemption_enabled();
bool _ksq_scheduler_has_only_caller();  // no other thread is runnable; call with interrupts masked

class NoPreemption {
 public:
  NoPreemption() : previous_(_ksq_scheduler_disable_preemption()) {}
  ~NoPreemption() { _ksq_scheduler_enable_preemption(previous_); }
  NoPreemption(const NoPreemption&) = delete;

 private:
  bool previous_;
};

// A thread that the kernel creates at start-up: TABLE_RECORD(_ksq_threads) const _ksq_static_thread ...
struct _ksq_static_thread {
  const char* name;
  void (*entry)(void*);
  void* argument;
  void* stack_base;
  u64 stack_size;
  u8 priority;
};
static_assert(sizeof(void*) != 8 || sizeof(_ksq_static_thread) == 48);
