// A ring of the host's work or commands, up to where it ended when all were looked at. What lies behind may name memory
// that is not mapped yet.
#pragma once
#include "gpu/memory/init_data.h"
#include "kernel/memory/order.h"

class HostWork {
 public:
  HostWork(u32 number, u32 end)
      : ring_(&kpqShared.work[number]), read_(ring_->control->read % kGpuWorkRingEntries), end_(end) {}

  bool is_empty() const { return read_ == end_; }
  u64 places() const { return u64{read_} << 16 | end_; }

  GpuWorkEntry next() const { return ring_->records[read_]; }  // a copy
  void drop() {                                                // it is the host's again
    read_ = (read_ + 1) % kGpuWorkRingEntries;
    __atomic_store_n(&ring_->control->read, read_, __ATOMIC_RELEASE);
  }

 private:
  const HostRing<GpuWorkEntry>* ring_;
  u32 read_, end_;
};

// A look at all rings. Mostly one of them has something.
class HostRings {
 public:
  HostRings() {
#pragma GCC unroll 16
    for (u32 i = 0; i < kGpuWorkRings; ++i) {
      const GpuRing& control = *kpqShared.work[i].control;
      const u32 place = place_of(i), shift = place % 8 * 8;
      read_[place / 8] |= u64{low_byte(control.read)} << shift;
      end_[place / 8] |= u64{low_byte(control.write)} << shift;
    }
    order_memory();
  }
  bool is_empty() const { return read_[0] == end_[0] && read_[1] == end_[1]; }
  // The data masters that have some, a bit each.
  u32 waiting(u32 level) const {
    const u64 difference = (read_[level / 2] ^ end_[level / 2]) >> level % 2 * 32;
    return (difference & 0xFF ? 1 : 0) | (difference & 0xFF00 ? 2 : 0) | (difference & 0xFF'0000 ? 4 : 0);
  }
  HostWork work(u32 level, u32 data_master) const {
    return at(gpu_work_ring(level, data_master), level * 4 + data_master);
  }
  HostWork device_control() const { return at(kGpuDeviceControlRing, kDataMasters); }

 private:
  // A byte for each: a level takes four, and the first gap is that of the device control.
  static_assert(kGpuWorkRingEntries == 1 << 8);
  static constexpr u32 place_of(u32 number) {
    return number == kGpuDeviceControlRing ? kDataMasters : number + number / kDataMasters;
  }
  static u8 low_byte(const u32& index) { return *reinterpret_cast<const volatile u8*>(&index); }
  HostWork at(u32 number, u32 place) const {
    return {number, static_cast<u8>(end_[place / 8] >> place % 8 * 8)};
  }

  u64 read_[2]{}, end_[2]{};
};
