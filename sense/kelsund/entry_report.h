// Collects entries for the host. A report contains up to 16 entries; the last report of a stream may contain fewer. The
// format of an entry depends on the chip generation.
#pragma once
#include <iterator>

#include "sense/kelsund/settings.h"

enum KelsundEntryFlag : u32 {
  kKelsundAfterRestart = 0x2,
  kKelsundFirstEntry = 0x8,  // first entry of the stream
  kKelsundLastEntry = 0x10,
  kKelsundSharedClock = 0x1000,
};

#pragma pack(push, 1)
struct KelsundReportHeader {
  u8 report;
  u16 sequence;
  u8 tag;
  u8 count;
  u32 zero;
  u64 time;  // time of the first entry
};
struct KelsundEntryHeader {
  u16 sequence;
  u16 zero;
  u32 flags;
  u32 detail;
};
#pragma pack(pop)

// `Info` follows the head and describes how the first entry was measured. `Entry` begins with a KelsundEntryHeader.
template <u8 id, typename Info, typename Entry>
class KelsundEntryReport {
 public:
  void append(const Entry& entry, const Info& info, u64 time) {
    update_clock_statistics(entry.head.flags);
    if (entry.head.flags & kKelsundFirstEntry) {
      if (report_.head.count) send();  // sends the rest of the previous stream, which had no last entry
      sequence_ = 0;
    }
    if (!report_.head.count) {
      report_.head.time = time;
      report_.info = info;
    }
    report_.entries[report_.head.count++] = entry;
    if (entry.head.flags & kKelsundLastEntry || report_.head.count == kMaxEntries) send();
  }

 private:
  static constexpr u32 kMaxEntries = 16;
#pragma pack(push, 1)
  struct Content {
    KelsundReportHeader head{.report = id};
    Info info{};
    Entry entries[kMaxEntries] = {};
  };
#pragma pack(pop)

  void update_clock_statistics(u32 flags) {
    const u32 group = (flags & kKelsundSharedClock) != 0;
    ++kelsund_clock_statistics[group].entries;
    kelsund_clock_statistics[group].stretches += group != kelsund_last_clock_group;
    kelsund_last_clock_group = flags & kKelsundLastEntry ? kNoClockGroup : group;
  }

  void send() {
    constexpr u32 kMarks[] = {0x2, 0x4, 0x40};
    report_.head.sequence = sequence_++;
    report_.head.tag = kelsund_settings.report_tag;
    for (u32 mark = 0; mark < std::size(kMarks); ++mark)
      for (u32 i = 0; i < report_.head.count && kelsund_settings.marks[mark];
           ++i, --kelsund_settings.marks[mark])
        report_.entries[i].head.detail |= kMarks[mark];
    if (kelsund_settings.sends_reports) kelsund_iface_send(&report_, sizeof report_);
    report_ = {};
  }

  Content report_;
  u16 sequence_ = 0;
};
