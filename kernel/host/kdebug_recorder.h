// Where debug events go: into the ring that the host reads or, while there is none, into a local one that keeps the
// newest.
#pragma once
#include "kernel/protocol/kdebug_format.h"

struct KdebugRing {
  u32 next(u32 slot) const { return slot + 1 == capacity ? 0 : slot + 1; }
  u32 free() const { return (read < next(write) ? read + capacity : read) - next(write); }
  KdebugEvent* take() {  // when there is a free slot
    KdebugEvent* const event = &events[write];
    write = next(write);
    return event;
  }
  bool consume(u64 index);  // the host has read the events up to there; false: there is no such index
  void clear();

  KdebugEvent* events = nullptr;
  u32 capacity = kKdebugHostCapacity;
  u32 read = 0, write = 0;
};

struct KdebugRecorder {
  // With interrupts masked, so that the event is whole before anybody else runs and nobody unmaps the host's memory
  // meanwhile. Null: it is dropped.
  const KdebugEvent* record(KdebugEvent event);
  void forget_events();

  KdebugRing ring;
  bool enabled = true;
  u8* filter = nullptr;                    // null: every event passes
  u32 lost_events_id = kKdebugLostEvents;  // of the marker in the last free slot; 0: none

  KdebugEvent* local_ring = nullptr;
  u32 local_capacity = kKdebugLocalCapacity, local_count = 0;

 private:
  bool passes(KdebugId id) const;
  KdebugEvent* take_slot(KdebugEvent& event);
};
