// Reports that wait for somebody to read them, in the order in which they came. All endpoints share the room.
#pragma once
#include <memory>
#include <span>

#include "common/link/iop_ringbuffer.h"
#include "kernel/memory/page.h"
#include "kernel/threads/lock.h"

class HMXEndpoint;

class ReportStore {
 public:
  enum class Goal : u8 { reader, history };  // where a report goes in the end

  struct Report {
    HMXEndpoint* endpoint;
    Goal goal;
    u32 connection, flags, reason;
  };

  [[nodiscard]] bool keep(const Report& report, std::span<const RingPart> parts);  // false: no room
  // Of one endpoint, or of all. Whether all of them were taken.
  bool replay(const HMXEndpoint* only);
  bool replay_next(
      const HMXEndpoint& endpoint);  // for one that takes a single report at a time; false: there is none

  bool is_nearly_full() const { return end_ >= kNearlyFull; }

 private:
  static constexpr u32 kRoom = 16384, kNearlyFull = kRoom / 4 * 3;

  struct Entry : Report {
    u32 size;  // of what follows

    u64 length() const { return round_up(sizeof(Entry) + size, alignof(Entry)); }
    std::byte* payload() { return reinterpret_cast<std::byte*>(this + 1); }
  };

  struct Taken : Report {
    std::unique_ptr<std::byte[]> payload;
    u32 size;
  };

  void close_gaps();
  Entry* find(const HMXEndpoint* endpoint);
  bool take(const HMXEndpoint* endpoint, Taken& taken);
  static bool offer(const Taken& report);

  _ksq_lock lock_;  // guards the rest
  u32 end_ = 0, count_ = 0;
  alignas(Entry) std::byte room_[kRoom] = {};
};

extern ReportStore report_store;
