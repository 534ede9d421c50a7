// Records debug events in the ring that the host reads. While there is no such ring, a local ring keeps the latest
// events.
#pragma once
#include "kernel/protocol/kdebug_format.h"

struct KdebugRing {
  u32 next(u32 slot) const { return slot + 1 == capacity ? 0 : slot + 1; }
  u32 free() const { return (read < next(write) ? read + capacity : read) - next(write); }
  KdebugEvent* append() {  // there must be a free slot
    KdebugEvent* const event = &events[write];
    write = next(write);
    return event;
  }
  // Called when the host has read all events before `index`; returns false for an invalid index.
  bool consume(u64 index);
  void clear();

  KdebugEvent* events = nullptr;
  u32 capacity = kKdebugHostRingCapacity;
  u32 read = 0, write = 0;
};

struct KdebugRecorder {
  // These two functions must be called with interrupts masked: other code could otherwise see an incomplete event or
  // unmap the host's memory. record() does not apply the filter. It returns null if the event is dropped.
  bool passes_filter(KdebugId id) const;
  const KdebugEvent* record(KdebugEvent event);
  void discard_events();

  KdebugRing ring;
  bool enabled = true;
  u8* filter = nullptr;  // null: all events are recorded
  // Identifies the event that marks lost events; it is written to the last free slot. 0: lost events are not marked.
  u32 lost_events_id = kKdebugLostEventsId;

  KdebugEvent* local_ring = nullptr;
  u32 local_capacity = kKdebugLocalRingCapacity, local_count = 0;

 private:
  KdebugEvent* reserve_slot(KdebugEvent& event);
};
