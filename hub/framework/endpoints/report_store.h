// Reports that are stored until the other side reads them, in the order of their arrival. All endpoints share the
// memory.
#pragma once
#include <memory>
#include <span>

#include "common/link/iop_ringbuffer.h"
#include "kernel/memory/page.h"
#include "kernel/scheduler/lock.h"

class HMXEndpoint;

class ReportStore {
 public:
  // The ring for which a report is stored: `reader` is the usual ring, `history` the additional one of endpoints with
  // the option kHasHistoryRing.
  enum class Target : u8 { reader, history };

  struct Report {
    HMXEndpoint* endpoint;
    Target target;
    u32 connection, flags;
  };

  // Stores a report. Returns false if there is no space.
  [[nodiscard]] bool store(const Report& report, std::span<const PayloadPart> parts);

  // Writes the stored reports of an endpoint into the ring `target`, the oldest first. The endpoint's lock must be
  // held. Returns false if a report does not fit. For `reader`, this report and the following ones then stay stored;
  // for `history`, only this report is lost.
  bool write_reports(HMXEndpoint& endpoint, Target target);
  void remove_reports_of(const HMXEndpoint& endpoint, bool only_answers);

  bool is_nearly_full() const { return end_ >= kNearlyFullThreshold; }

 private:
  static constexpr u32 kCapacity = 16384, kNearlyFullThreshold = kCapacity / 4 * 3;

  struct Entry : Report {
    u32 size;  // size of the report after this header

    u64 length() const { return round_up(sizeof(Entry) + size, alignof(Entry)); }
    std::byte* payload() { return reinterpret_cast<std::byte*>(this + 1); }
  };

  struct ReportCopy : Report {
    std::unique_ptr<std::byte[]> payload;
    u32 size;
  };

  void compact();
  template <typename Condition>
  Entry* find(Condition holds);
  Entry* find_oldest(const HMXEndpoint& endpoint, Target target);
  bool copy_oldest_report(const HMXEndpoint& endpoint, Target target, ReportCopy& copy);
  void remove(Entry& entry);

  _ksq_lock lock_;  // protects all members
  u32 end_ = 0, count_ = 0;
  alignas(Entry) std::byte room_[kCapacity] = {};
};

extern ReportStore report_store;
