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
    u32 connection, flags;
  };

  [[nodiscard]] bool keep(const Report& report, std::span<const RingPart> parts);  // false: no room

  // All that were kept, the oldest first; under the endpoint's lock. False: one found no room. For a reader it waits for the
  // next time, and so do those behind it; a full history loses it.
  bool offer(HMXEndpoint& endpoint, Goal goal);
  void forget(const HMXEndpoint& endpoint, bool only_answers);

  bool is_nearly_full() const { return end_ >= kNearlyFull; }

 private:
  static constexpr u32 kRoom = 16384, kNearlyFull = kRoom / 4 * 3;

  struct Entry : Report {
    u32 size;  // of what follows

    u64 length() const { return round_up(sizeof(Entry) + size, alignof(Entry)); }
    std::byte* payload() { return reinterpret_cast<std::byte*>(this + 1); }
  };

  struct Copy : Report {
    std::unique_ptr<std::byte[]> payload;
    u32 size;
  };

  void close_gaps();
  template <typename Condition>
  Entry* find(Condition holds);
  Entry* oldest(const HMXEndpoint& endpoint, Goal goal);
  bool copy_oldest(const HMXEndpoint& endpoint, Goal goal, Copy& copy);
  void remove(Entry& entry);

  _ksq_lock lock_;  // guards the rest
  u32 end_ = 0, count_ = 0;
  alignas(Entry) std::byte room_[kRoom] = {};
};

extern ReportStore report_store;
