#include "gpu/threads/events.h"

#include "kernel/threads/wait.h"

EventWord kpqBackgroundEvents, kpqInterruptEvents;

void kpqPostEvent(EventWord* word, u32 bits) {
  __atomic_fetch_or(&word->bits, bits, __ATOMIC_ACQ_REL);
  ignore(_ksq_thread_wakeup_all(word));
}

u32 wait_for_events(EventWord& word) {
  u32 bits = 0;
  wait_until(&word, [&] { return bits = __atomic_exchange_n(&word.bits, 0, __ATOMIC_ACQ_REL); });
  return bits;
}

void dispatch_events(u32 bits, std::span<const EventHandler> table) {
  for (const auto& [bit, handle] : table)
    if (bits >> bit & 1) handle(bit);
}

void serve_events(EventWord& word, std::span<const EventHandler> table) {
  for (;;) dispatch_events(wait_for_events(word), table);
}
