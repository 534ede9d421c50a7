// A workloop is a thread that runs the actions of its signalled event sources inside a gate. Other threads can take
// the gate too and are then serialised with those actions.
#pragma once
#include <type_traits>

#include "kernel/threads/queue.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

struct KSQ_workloop;

// Adapts a member function, with or without a result, to an event source's action.
template <auto member, typename Object>
u32 call_member(void* object) {
  Object& target = *static_cast<Object*>(object);
  if constexpr (std::is_void_v<decltype((target.*member)())>) {
    (target.*member)();
    return 0;
  } else {
    return static_cast<u32>((target.*member)());
  }
}

struct KSQ_event_timing {
  u64 total;  // sum of all run times, in microseconds
  u32 runs;
  u64 last_start, last_end;
};

constexpr u8 kDefaultSourcePriority = 15;

struct KSQ_event_source : Link<KSQ_event_source> {
  u8 enabled;
  u8 pending;
  u8 priority;  // highest runs first; `kDefaultSourcePriority` unless set before the source is added
  void* context;
  u32 (*action)(void* context);  // returns non-zero to run again
  KSQ_workloop* owner;
  KSQ_event_timing* timing;
  u64 order;  // sources run in ascending order: highest priority first, then oldest first
  KSQ_event_source* next_pending;  // next source in the owner's list of pending sources
};

struct KSQ_interrupt_event_source : KSQ_event_source {
  void (*trigger)(void* argument);  // an interrupt handler that signals the source
  void* argument;
};
struct KSQ_timer_event_source : KSQ_event_source {
  _ksq_timer_call call;
};
struct KSQ_queue_event_source : KSQ_event_source {
  _ksq_queue queue;
  void* destination;  // buffer for one entry
  void (*handler)(void* entry, void* argument);
  void* argument;
};

struct KSQ_workloop {
  struct RunningSource {
    KSQ_event_source* source;  // null if it was removed during the run
    // The interrupted run, if its action has called a function that runs other sources of the workloop.
    RunningSource* outer;
  };

  _ksq_thread* thread = nullptr;
  _ksq_lock gate;
  u32 depth = 0;  // how many times the owner has entered the gate
  _ksq_semaphore wakeup;
  u8 running = 0;

  // The gate protects the following fields.
  u8 in_priority_order = 0;
  u8 in_pass = 0;
  RunningSource* current = nullptr;
  u64 added = 0;  // total number of sources added so far
  List<KSQ_event_source, KSQ_event_source> sources;

  KSQ_event_source* first_pending = nullptr;  // sorted by `order`; changed only with interrupts masked
};

// If `stack_size` is 0, the calling start-up context becomes the workloop's thread and must call _ksq_workloop_run
// itself.
KSQ_status KSQ_workloop_create(KSQ_workloop* workloop, const char* name, void* stack_base, u64 stack_size,
                               u32 priority);
void _ksq_workloop_destroy(KSQ_workloop* workloop);
void _ksq_workloop_run(KSQ_workloop* workloop, bool once);
KSQ_status _ksq_workloop_add_event_source(KSQ_workloop* workloop, KSQ_event_source* source);
void _ksq_workloop_remove_event_source(KSQ_workloop* workloop, KSQ_event_source* source);
u64 _ksq_workloop_run_action(KSQ_workloop* workloop, u64 (*function)(void*), void* argument);
bool KSQ_workloop_in_gate(const KSQ_workloop* workloop);
_ksq_thread* _ksq_workloop_get_thread(const KSQ_workloop* workloop);
void _ksq_workloop_gate_enter(KSQ_workloop* workloop);
void _ksq_workloop_gate_exit(KSQ_workloop* workloop);
u32 _ksq_workloop_gate_release_all(KSQ_workloop* workloop);

// Call inside the gate. The gate is released while the thread sleeps.
KSQ_status _ksq_workloop_sleep(KSQ_workloop* workloop, const void* event);
KSQ_status _ksq_workloop_sleep_timeout(KSQ_workloop* workloop, const void* event, u64 microseconds);
// Wakes one thread that sleeps on the event or, if `one` is 0, all of them.
KSQ_status _ksq_workloop_wakeup(const void* event, u32 one);

void _ksq_event_source_init(KSQ_event_source* source, u32 (*action)(void*), void* context);
// Example: _ksq_event_source_init<&Pump::serve>(&source, this);
template <auto member, typename Object>
void _ksq_event_source_init(KSQ_event_source* source, Object* object) {
  _ksq_event_source_init(source, call_member<member, Object>, object);
}
KSQ_status _ksq_interrupt_event_source_init(KSQ_interrupt_event_source* source, u32 (*action)(void*),
                                            void* context);
void _ksq_timer_event_source_init(KSQ_timer_event_source* source, u32 (*action)(void*), void* context);
KSQ_status _ksq_queue_event_source_init(KSQ_queue_event_source* source, u32 capacity, void* destination,
                                        void (*handler)(void* entry, void* argument), void* argument);
void _ksq_event_source_detach(KSQ_event_source* source);
KSQ_status _ksq_event_source_signal(KSQ_event_source* source);  // interrupt handlers may also call it
void _ksq_event_source_clear(KSQ_event_source* source);
void _ksq_event_source_set_pending(KSQ_event_source* source, bool on);  // does not wake the workloop
void _ksq_event_source_set_enabled(KSQ_event_source* source, bool on);
bool _ksq_event_source_is_enabled(const KSQ_event_source* source);
// Returns whether the caller is the workloop's thread.
bool _ksq_event_source_on_current_thread(const KSQ_workloop* workloop);
void _ksq_event_source_attach_timing(KSQ_event_source* source, KSQ_event_timing* timing);
KSQ_status _ksq_timer_event_source_arm(KSQ_timer_event_source* source, u64 microseconds, bool periodic);
void _ksq_timer_event_source_cancel(KSQ_timer_event_source* source);

class GateGuard {
 public:
  explicit GateGuard(KSQ_workloop& workloop) : workloop_(workloop) { _ksq_workloop_gate_enter(&workloop); }
  ~GateGuard() { _ksq_workloop_gate_exit(&workloop_); }
  GateGuard(const GateGuard&) = delete;

 private:
  KSQ_workloop& workloop_;
};
