// A ring of events with one reader, the host. Writers mask interrupts, so an event is whole before anybody else runs.
#pragma once
#include "kernel/protocol/kdebug_format.h"

struct KdebugRing {
  KdebugEvent* events = nullptr;
  u32 capacity = kKdebugHostCapacity;
  u32 read = 0;
  u32 write = 0;

  u32 next(u32 slot) const { return slot + 1 == capacity ? 0 : slot + 1; }
  u32 free() const { return (read < next(write) ? read + capacity : read) - next(write); }
  KdebugEvent* take() {  // when there is a free slot
    KdebugEvent* const event = &events[write];
    write = next(write);
    return event;
  }

  // The host has read the events up to `index`.
  bool consume(u32 index) {
    if (!events || index >= capacity) return false;
    for (u32 slot = read; slot != index; slot = next(slot)) events[slot].time = 0;
    read = index;
    return true;
  }

  void clear() {
    for (u32 slot = 0; slot < capacity; ++slot) events[slot].time = 0;
    read = write = 0;
  }
};
