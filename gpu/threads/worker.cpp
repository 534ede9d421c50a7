#include "gpu/threads/worker.h"

#include "kernel/threads/wait.h"

void kpqPostEvent(EventWord& word, u32 bits) {
  __atomic_fetch_or(&word.bits, bits, __ATOMIC_ACQ_REL);
  ignore(_ksq_thread_wakeup_all(&word));
}

u32 wait_for_events(EventWord& word) {
  u32 bits = 0;
  wait_until(&word, [&] { return bits = __atomic_exchange_n(&word.bits, 0, __ATOMIC_ACQ_REL); });
  return bits;
}

void Worker::defer(u32 events) {
  if (!forgets_) deferred_ |= events;
}

u32 Worker::wait() {
  for (;;) {
    const u32 events = wait_for_events(*this);
    if (!is_held_ || events & release_) return events;
    defer(events & ~served_while_held_);
    if (events & served_while_held_) return events & served_while_held_;
  }
}

void Worker::serve(u32 events, std::span<const EventHandler> table) {
  for (const auto& [served, handle, argument] : table) {
    if (!(events & served)) continue;
    handle(argument, events);
    events &= ~served;
    if (__atomic_load_n(&bits, __ATOMIC_RELAXED) & hold_) return defer(events);
  }
}

void Worker::hold(u32& remaining, bool forgets) {
  forgets_ = forgets;
  if (forgets) deferred_ = 0;
  defer((__atomic_exchange_n(&bits, 0, __ATOMIC_ACQ_REL) | remaining) & ~hold_);
  remaining = 0;
  is_held_ = true;
  ignore(KSQ_semaphore_signal(&answered_));
}

void Worker::release(u32& remaining) {
  is_held_ = false;
  if (forgets_) {
    remaining = 0;
    __atomic_store_n(&bits, 0, __ATOMIC_RELEASE);
  } else if (deferred_) {
    kpqPostEvent(*this, deferred_);
  }
  deferred_ = 0;
  ignore(KSQ_semaphore_signal(&answered_));
}
