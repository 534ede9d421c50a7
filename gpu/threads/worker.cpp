#include "gpu/threads/worker.h"

void kpqPostEvent(EventWord& word, u32 bits) {
  __atomic_fetch_or(&word.bits, bits, __ATOMIC_ACQ_REL);
  ignore(KSQ_semaphore_signal(&word.posted));
}

u32 wait_for_events(EventWord& word) {
  for (;;) {
    if (const u32 bits = __atomic_exchange_n(&word.bits, 0, __ATOMIC_ACQ_REL)) return bits;
    ignore(KSQ_semaphore_wait(&word.posted));
  }
}

void Worker::defer(u32 events) { deferred_ |= discards_events_ ? events & retained_ : events; }

u32 Worker::wait() {
  for (;;) {
    const u32 events = wait_for_events(*this);
    if (!is_paused_ || events & release_) return events;
    defer(events & ~served_while_held_);
    if (events & served_while_held_) return events & served_while_held_;
  }
}

void Worker::hold(u32& remaining, bool discards_events) {
  const u32 events = (__atomic_exchange_n(&bits, 0, __ATOMIC_ACQ_REL) | remaining) & ~hold_;
  discards_events_ = discards_events;
  if (discards_events) deferred_ &= retained_;
  defer(events & ~served_while_held_);
  if (events & served_while_held_) kpqPostEvent(*this, events & served_while_held_);
  remaining = 0;
  is_paused_ = true;
  ignore(KSQ_semaphore_signal(&answered_));
}

void Worker::release(u32& remaining) {
  is_paused_ = false;
  if (discards_events_) {
    defer(remaining | __atomic_exchange_n(&bits, 0, __ATOMIC_ACQ_REL));
    remaining = 0;
  }
  if (deferred_) kpqPostEvent(*this, deferred_);
  deferred_ = 0;
  discards_events_ = false;
  ignore(KSQ_semaphore_signal(&answered_));
}
