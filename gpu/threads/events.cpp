#include "gpu/threads/events.h"

#include "kernel/threads/wait.h"

EventWord kpqBackgroundEvents, kpqInterruptEvents, kpqPowerEvents, kpqSamplerEvents, kpqRecoveryEvents;

void kpqPostEvent(EventWord& word, u32 bits) {
  __atomic_fetch_or(&word.bits, bits, __ATOMIC_ACQ_REL);
  ignore(_ksq_thread_wakeup_all(&word));
}

u32 wait_for_events(EventWord& word) {
  u32 bits = 0;
  wait_until(&word, [&] { return bits = __atomic_exchange_n(&word.bits, 0, __ATOMIC_ACQ_REL); });
  return bits;
}

void dispatch_events(u32 bits, std::span<const EventHandler> table) {
  for (const auto& [served, handle, argument] : table) {
    if (!(bits & served)) continue;
    handle(argument, bits);
    bits &= ~served;
  }
}
