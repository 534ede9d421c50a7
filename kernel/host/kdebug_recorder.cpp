#include "kernel/host/kdebug_recorder.h"

#include <algorithm>
#include <utility>

#include "kernel/time/timer.h"

bool KdebugRing::consume(u64 index) {
  if (!events || index >= capacity) return false;
  for (u32 slot = read; slot != index; slot = next(slot)) events[slot].time = 0;
  read = static_cast<u32>(index);
  return true;
}

void KdebugRing::clear() {
  for (u32 slot = 0; slot < capacity; ++slot) events[slot].time = 0;
  read = write = 0;
}

bool KdebugRecorder::passes_filter(KdebugId id) const {
  if (!filter) return true;
  const u8 byte = filter[id.filter_bit / 8];
  return byte >> id.filter_bit % 8 & 1;
}

KdebugEvent* KdebugRecorder::reserve_slot(KdebugEvent& event) {
  if (!ring.events || !enabled) {
    if (!local_ring) return nullptr;
    const u32 slot = local_count % local_capacity;
    ++local_count;
    return &local_ring[slot];
  }
  const u32 free = ring.free();
  if (free == 0) return nullptr;
  if (free == 1 && lost_events_id) event = {.id = lost_events_id, .thread = event.thread};
  return ring.append();
}

const KdebugEvent* KdebugRecorder::record(KdebugEvent event) {
  KdebugEvent* const slot = reserve_slot(event);
  if (!slot) return nullptr;
  slot->id = event.id;
  slot->thread = event.thread;
  std::ranges::copy(event.arguments, slot->arguments);
  // The time is stored last, since the host ignores events without a time.
  __atomic_store_n(&slot->time, _ksq_timebase_now(), __ATOMIC_RELEASE);
  return slot;
}

void KdebugRecorder::discard_events() {
  if (!ring.events) return;
  const bool was_enabled = std::exchange(enabled, false);
  ring.clear();
  enabled = was_enabled;
}
