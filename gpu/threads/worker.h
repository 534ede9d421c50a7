// Threads get their work as bits of a word. Whoever has some for them sets a bit and wakes them; the thread's table
// says what is to be done, in the order in which it is done:
//
//   constexpr EventHandler kHandlers[] = {{kGpuInterrupted, kpqGpuInterruptEvent}, {kRunWork, kpqCompletionEvent}};
//   for (;;) kpqInterrupt.serve(kpqInterrupt.wait(), kHandlers);
#pragma once
#include "kernel/threads/semaphore.h"

struct EventWord {
  u32 bits = 0;
  _ksq_semaphore posted;
};

void kpqPostEvent(EventWord& word, u32 bits);  // from anywhere
u32 wait_for_events(EventWord& word);          // takes them all

struct EventHandler {
  u32 bits;                                      // any of them
  void (*handle)(u32 argument, u32& remaining);  // it may take some of the bits that are still to be handled
  u32 argument = 0;
};

// A thread that a recovery can hold. What it is told meanwhile waits until it goes on.
class Worker : public EventWord {
 public:
  // The two events that hold it and let it go on, those that are served in between, and those that are never forgotten.
  constexpr Worker(u32 hold, u32 release, u32 served_while_held = 0, u32 remembered = 0)
      : hold_(hold),
        release_(release),
        served_while_held_(served_while_held),
        remembered_(remembered | served_while_held) {}

  u32 wait();  // for what can be served now
  template <u64 count>
  void serve(u32 events, const EventHandler (&table)[count]);

  // What the handlers of its two events do first. If all is to be forgotten, that holds for what comes while it is held.
  void hold(u32& remaining, bool forgets);
  void release(u32& remaining);
  bool forgets() const { return forgets_; }
  bool is_held() const { return is_held_; }

  // The side of the recovery. Ask several, then wait for each.
  void ask_to_hold() { kpqPostEvent(*this, hold_); }
  void ask_to_go_on() { kpqPostEvent(*this, release_); }
  void wait_for_answer() { ignore(KSQ_semaphore_wait(&answered_)); }

 private:
  void serve(const EventHandler& handler, u32& events);
  void defer(u32 events);

  const u32 hold_, release_, served_while_held_, remembered_;
  bool is_held_ = false, forgets_ = false;
  u32 deferred_ = 0;
  _ksq_semaphore answered_;
};

// Both functions are inline and the loop is unrolled, so that handlers in a constant table are called directly, and an event
// that is not posted costs one instruction.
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
