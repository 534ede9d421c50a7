// Threads receive events as bits of a word. kpqPostEvent() sets bits and wakes the thread. The thread's table contains
// a handler for each event, in the order in which they are called:
//
//   constexpr EventHandler kHandlers[] = {{kGpuInterrupted, kpqGpuInterruptEvent}, {kRunWork, kpqCompletionEvent}};
//   for (;;) kpqInterrupt.serve(kpqInterrupt.wait(), kHandlers);
#pragma once
#include "kernel/threads/semaphore.h"

struct EventWord {
  u32 bits = 0;
  _ksq_semaphore posted;
};

void kpqPostEvent(EventWord& word, u32 bits);  // may be called in any context
u32 wait_for_events(EventWord& word);          // returns all events and clears them

struct EventHandler {
  u32 bits;                                      // calls the handler if any of these is set
  void (*handle)(u32 argument, u32& remaining);  // may clear events that are still to be handled
  u32 argument = 0;
};

// A thread that a recovery can hold. Events that arrive meanwhile are handled after its release.
class Worker : public EventWord {
 public:
  // `hold` and `release` are the events whose handlers call hold() and release(). While the thread is held, it only
  // handles the events in `served_while_held`. hold() never discards these events or those in `retained`.
  constexpr Worker(u32 hold, u32 release, u32 served_while_held = 0, u32 retained = 0)
      : hold_(hold),
        release_(release),
        served_while_held_(served_while_held),
        retained_(retained | served_while_held) {}

  u32 wait();  // returns events that can be handled now
  template <u64 count>
  void serve(u32 events, const EventHandler (&table)[count]);

  // For the handlers of the thread's hold and release events. `remaining` is the handler's own argument. If
  // `discards_events` is set, the thread discards its pending events and those that arrive while it is held.
  void hold(u32& remaining, bool discards_events);
  void release(u32& remaining);
  bool discards_events() const { return discards_events_; }
  bool is_paused() const { return is_paused_; }

  // For the recovery thread: call request_pause() or request_resume() for several threads, then wait_for_answer() for
  // each.
  void request_pause() { kpqPostEvent(*this, hold_); }
  void request_resume() { kpqPostEvent(*this, release_); }
  void wait_for_answer() { ignore(KSQ_semaphore_wait(&answered_)); }

 private:
  void serve(const EventHandler& handler, u32& events);
  void defer(u32 events);

  const u32 hold_, release_, served_while_held_, retained_;
  bool is_paused_ = false, discards_events_ = false;
  u32 deferred_ = 0;
  _ksq_semaphore answered_;
};

// Both overloads of serve() are inline, and the loop in the second one is unrolled, so that handlers in a constant
// table are called directly, and an event that is not posted costs one instruction.
inline void Worker::serve(const EventHandler& handler, u32& events) {
  handler.handle(handler.argument, events);
  events &= ~handler.bits;
  const bool is_to_hold = __atomic_load_n(&bits, __ATOMIC_RELAXED) & hold_;
  if (!is_to_hold) return;
  defer(events & ~served_while_held_);
  events &= served_while_held_;
}
template <u64 count>
[[gnu::always_inline]] inline void Worker::serve(u32 events, const EventHandler (&table)[count]) {
#pragma GCC unroll 32
  for (u64 i = 0; i < count; ++i) {
    if (!(events & table[i].bits)) continue;
    serve(table[i], events);
    if (!events) return;
  }
}
