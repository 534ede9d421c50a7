// A ring of the host's work or commands, up to where it ended when this was made. What lies behind may name memory that is
// not mapped yet.
#pragma once
#include "gpu/startup/init_data.h"

class HostWork {
 public:
  HostWork() = default;
  explicit HostWork(u32 number)
      : ring_(kpqShared.work[number]),
        end_(__atomic_load_n(&ring_.control->write, __ATOMIC_ACQUIRE) % kGpuWorkRingEntries) {}

  bool is_empty() const { return control().read == end_; }
  u64 places() const { return u64{control().read} << 16 | end_; }

  // What the host has written there is visible from now on.
  void refresh() {
    refresh_ring(ring_.records, kGpuWorkRingEntries, control().maintained % kGpuWorkRingEntries, end_);
    control().maintained = end_;
  }
  // Calls serve() with a copy of the next entry, which is the host's again after that.
  template <typename Serve>
  void take(Serve serve) {
    const u32 read = control().read % kGpuWorkRingEntries;
    const GpuWorkEntry entry = ring_.records[read];
    serve(entry);
    control().read = (read + 1) % kGpuWorkRingEntries;
  }

 private:
  volatile GpuRing& control() const { return *ring_.control; }

  HostRing<GpuWorkEntry> ring_{};
  u32 end_ = 0;
};
