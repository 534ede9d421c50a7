// A ring of events with one reader, the host, and writers in any context.
#pragma once
#include "kernel/protocol/kdebug_format.h"

struct KdebugRing {
  KdebugEvent* events = nullptr;
  u32 capacity = kKdebugHostCapacity;
  u32 read = 0;
  u32 write = 0;

  // A slot of one's own, or null when the ring is full. `free` is how many are left.
  KdebugEvent* reserve(u32* free) {
    for (u32 slot = __atomic_load_n(&write, __ATOMIC_RELAXED);;) {
      const u32 next = slot + 1 == capacity ? 0 : slot + 1;
      *free = (read + capacity - slot - 1) % capacity;
      if (next == read) return nullptr;
      if (__atomic_compare_exchange_n(&write, &slot, next, false, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED))
        return &events[slot];
    }
  }

  // The host has read the events up to `index`.
  bool consume(u32 index) {
    if (!events || index >= capacity) return false;
    for (u32 slot = read; slot != index; slot = slot + 1 == capacity ? 0 : slot + 1) events[slot].time = 0;
    read = index;
    return true;
  }

  void clear() {
    for (u32 slot = 0; slot < capacity; ++slot) events[slot].time = 0;
    read = write = 0;
  }
};
