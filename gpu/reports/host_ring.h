// Functions for the rings through which the firmware sends records to the host, and for the doorbell by which it
// notifies the host of new records.
#pragma once
#include "gpu/memory/init_data.h"

u32 current_log_source();  // returns a GpuLogSource
u64 now();                 // the host's time in ticks

// Gives one writer exclusive access to the rings. A writer that runs with interrupts masked cannot wait for its turn:
// if it has interrupted another writer, it gets no access, and this object converts to false.
class RingWriteLock {
 public:
  RingWriteLock();
  ~RingWriteLock();
  RingWriteLock(const RingWriteLock&) = delete;

  bool may_wait() const { return !is_masked_; }
  explicit operator bool() const { return is_held_; }

 private:
  bool is_masked_, is_held_;
};

void publish(GpuRing& ring, u32 write);  // makes all entries before `write` visible to the host
void notify_host();                      // notifies the host that the rings have new entries

// The doorbell of a ring that the host also polls. It rings only if the ring needs attention, and only once until the
// host has read something.
class RingDoorbellLimiter {
 public:
  void notify_if_needed(bool is_urgent, u32 read) {
    if (!is_urgent) {
      read_at_last_ = kNone;
    } else if (read != read_at_last_) {
      read_at_last_ = read;
      notify_host();
    }
  }

 private:
  static constexpr u32 kNone = ~u32{0};
  u32 read_at_last_ = kNone;
};
