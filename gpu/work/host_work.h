// A ring of the host's work or commands, up to where it ended when all were looked at. What lies behind may name memory
// that is not mapped yet.
#pragma once
#include "gpu/startup/init_data.h"

class HostWork {
 public:
  HostWork(u32 number, u32 end)
      : ring_(&kpqShared.work[number]), read_(ring_->control->read % kGpuWorkRingEntries), end_(end) {}

  bool is_empty() const { return read_ == end_; }
  bool has_next() const { return !is_empty() && !is_held_up_; }  // and it was not left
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
  const HostRing<GpuWorkEntry>* ring_;
  u32 read_, end_;
  bool is_held_up_ = false;
};

// A look at all rings. Mostly one of them has something.
class HostRings {
 public:
  HostRings() {
#pragma GCC unroll 16
    for (u32 i = 0; i < kGpuWorkRings; ++i) {
      const volatile GpuRing& control = *kpqShared.work[i].control;
      const u32 end = control.write;
      ends_[i] = static_cast<u8>(end);
      differences_[i / kDataMasters] |= control.read ^ end;
    }
    __atomic_thread_fence(__ATOMIC_ACQUIRE);
  }
  bool is_level_empty(u32 level) const { return differences_[level] % kGpuWorkRingEntries == 0; }
  HostWork operator[](u32 number) const { return {number, ends_[number]}; }

 private:
  static_assert(kGpuWorkRingEntries == 1 << 8);
  u8 ends_[kGpuWorkRings];
  u32 differences_[kGpuLevels + 1]{};  // between the ends of the rings of a level
};
