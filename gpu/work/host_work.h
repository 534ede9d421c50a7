// A ring of the host's work or commands, up to where it ended when this was made. What lies behind may name memory that is
// not mapped yet.
#pragma once
#include "gpu/startup/init_data.h"

class HostWork {
 public:
  HostWork() = default;
  explicit HostWork(u32 number)
      : ring_(&kpqShared.work[number]),
        read_(ring_->control->read % kGpuWorkRingEntries),
        end_(__atomic_load_n(&ring_->control->write, __ATOMIC_ACQUIRE) % kGpuWorkRingEntries) {}

  bool is_empty() const { return read_ == end_; }
  bool is_held_up() const { return is_held_up_; }  // its next entry was left
  u64 places() const { return u64{read_} << 16 | end_; }

  // What the host has written there is visible from now on.
  void refresh() const {
    GpuRing& control = *ring_->control;
    refresh_ring(ring_->records, kGpuWorkRingEntries, control.maintained % kGpuWorkRingEntries, end_);
    control.maintained = end_;
  }
  // Calls serve() with a copy of the next entry, which is the host's again after that; unless it answers false: then the
  // entry stays for another time.
  template <typename Serve>
  void take(Serve serve) {
    const GpuWorkEntry entry = ring_->records[read_];
    is_held_up_ = !serve(entry);
    if (is_held_up_) return;
    read_ = (read_ + 1) % kGpuWorkRingEntries;
    __atomic_store_n(&ring_->control->read, read_, __ATOMIC_RELEASE);
  }

 private:
  const HostRing<GpuWorkEntry>* ring_ = nullptr;
  u32 read_ = 0, end_ = 0;
  bool is_held_up_ = false;
};
