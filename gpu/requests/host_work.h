// Reads a ring of the host's work or commands, but only up to the write index that HostRings has read. Later entries
// may refer to memory that is not mapped yet.
#pragma once
#include <array>

#include "gpu/memory/init_data.h"
#include "kernel/memory/order.h"

class HostWorkRing {
 public:
  HostWorkRing(u32 number, u32 end)
      : ring_(&kpqShared.work[number]), read_(ring_->control->read % kGpuWorkRingEntryCount), end_(end) {}

  bool is_empty() const { return read_ == end_; }
  u64 packed_indices() const { return u64{read_} << 16 | end_; }  // both indices as an event reports them

  GpuWorkEntry next() const { return ring_->records[read_]; }  // returns a copy
  void pop() {                                                 // returns the entry to the host
    read_ = (read_ + 1) % kGpuWorkRingEntryCount;
    __atomic_store_n(&ring_->control->read, read_, __ATOMIC_RELEASE);
  }

 private:
  const HostRing<GpuWorkEntry>* ring_;
  u32 read_, end_;
};

// The indices of all rings, read at the same time.
class HostRings {
 public:
  HostRings() {
#pragma GCC unroll 16
    for (u32 level = 0; level < kGpuPriorityLevelCount; ++level)
      for (u32 d = 0; d < kDataMasterCount; ++d) read_ring_indices(gpu_work_ring(level, d), level, d);
    read_ring_indices(kGpuDeviceControlRingIndex, 0, kDeviceControlIndex);
    memory_barrier();
  }
  bool is_empty() const { return read_ == write_; }

  // Returns a mask of the data masters that have new work of this priority level.
  u32 waiting_data_masters(u32 level) const {
    u32 data_masters = 0;
    if (read_[level] == write_[level]) return data_masters;
    for (u32 d = 0; d < kDataMasterCount; ++d)
      if (read_[level][d] != write_[level][d]) data_masters |= 1 << d;
    return data_masters;
  }
  HostWorkRing work(u32 level, u32 data_master) const {
    return {gpu_work_ring(level, data_master), write_[level][data_master]};
  }
  HostWorkRing device_control() const { return {kGpuDeviceControlRingIndex, write_[0][kDeviceControlIndex]}; }

 private:
  // A ring has 256 entries, so its index fits into a byte. The indices of a level are in one word, so that they can be
  // compared at once: a byte for each data master, and a fourth one, which level 0 uses for the device-control ring.
  static_assert(kGpuWorkRingEntryCount == 1 << 8);
  static constexpr u32 kDeviceControlIndex = kDataMasterCount;
  using Indices = std::array<std::array<u8, kDataMasterCount + 1>, kGpuPriorityLevelCount>;

  void read_ring_indices(u32 ring, u32 level, u32 data_master) {
    const GpuRing& control = *kpqShared.work[ring].control;
    read_[level][data_master] = low_byte(control.read);
    write_[level][data_master] = low_byte(control.write);
  }
  static u8 low_byte(const u32& index) { return *reinterpret_cast<const volatile u8*>(&index); }

  Indices read_{}, write_{};
};
