#include "host/pulvo.h"

#include <algorithm>
#include <cctype>

#include "host/text.h"
#include "kernel/protocol/pulvo_words.h"

namespace host {
namespace {
// A record: its first word, and the continuation words with the rest of its time and data.
struct Record {
  PulvoWord head;
  std::span<const u32> more;

  u64 time(u64 first, u32 bits) const { return time(first, bits, more); }

  // Returns the record's data. If the record is damaged, these are fewer bytes than its first word announces.
  std::string data() const {
    std::string bytes;
    for (const u32 word : more.subspan(time_word_count()))
      for (u32 three = PulvoWord{word}.bytes, i = 0; i < 3 && bytes.size() < head.byte_count;
           ++i, three >>= 8)
        bytes += static_cast<char>(three);
    return bytes;
  }
  u64 data_time() const { return time(0, 0, more.first(time_word_count())); }

 private:
  std::size_t time_word_count() const {
    return std::min<std::size_t>(PulvoWord::continuation_count(head.time_bits), more.size());
  }
  static u64 time(u64 first, u32 bits, std::span<const u32> more) {
    u64 value = first;
    for (const u32 word : more) {
      if (bits < 64) value |= u64{PulvoWord{word}.continuation} << bits;
      bits += PulvoWord::kContinuationBitCount;
    }
    return value;
  }
};

Record pop_record(std::span<const u32>& words) {
  std::size_t size = 1;
  while (size < words.size() && !PulvoWord{words[size]}.starts_record) ++size;
  const Record record{{words[0]}, words.subspan(1, size - 1)};
  words = words.subspan(size);
  return record;
}

class TraceDecoder {
 public:
  void add(const Record& record) {
    const PulvoWord& head = record.head;
    if (!head.starts_record) return;  // a continuation of a record whose start is lost
    if (head.sync_mark == PulvoWord::kSyncMark)
      synchronise(record.time(head.sync_time, PulvoWord::kSyncTimeBitCount));
    else if (head.switch_mark == PulvoWord::kContextSwitchMark)
      add_context_run(head.context_left, record.time(head.switch_time, PulvoWord::kSwitchTimeBitCount));
    else if (head.mask_mark == PulvoWord::kInterruptsMaskedMark ||
             head.mask_mark == PulvoWord::kInterruptsUnmaskedMark)
      records.push_back({head.mask_mark == PulvoWord::kInterruptsMaskedMark
                             ? TraceRecord::interrupts_masked
                             : TraceRecord::interrupts_unmasked,
                         switch_time_ + record.time(head.mask_time, PulvoWord::kMaskingTimeBitCount)});
    else if (head.data_mark == PulvoWord::kDataMark)
      records.push_back({.kind = TraceRecord::application_data,
                         .time = switch_time_ + record.data_time(),
                         .data = record.data()});
  }

  std::vector<TraceRecord> records;

 private:
  // The first absolute time also corrects the times of all earlier records.
  void synchronise(u64 switch_time) {
    if (!is_absolute_)
      for (auto& record : records) record.time += switch_time - switch_time_;
    is_absolute_ = true;
    switch_time_ = switch_time;
  }

  void add_context_run(u32 context, u64 run_time) {
    switch_time_ += run_time;
    records.push_back({TraceRecord::context_ended, switch_time_, context, run_time});
  }

  u64 switch_time_ = 0;
  bool is_absolute_ = false;
};
}  // namespace

std::vector<TraceRecord> read_trace(std::span<const u32> words) {
  TraceDecoder timeline;
  while (!words.empty()) timeline.add(pop_record(words));
  return std::move(timeline.records);
}

std::vector<u32> unroll_ring(std::span<const u32> ring, u32 oldest, u32 count) {
  std::vector<u32> words;
  for (u64 i = 0; i < count && i < ring.size(); ++i) words.push_back(ring[(oldest + i) % ring.size()]);
  return words;
}

std::string context_name(u32 context) {
  switch (context) {
    case kLowPowerContext: return "low power";
    case kSleepContext: return "sleep";
    case kInterruptContext: return "interrupt";
    case kExceptionContext: return "exception";
    default: return "thread " + std::to_string(context);
  }
}

namespace {
std::string printable(const std::string& data) {
  if (std::ranges::all_of(data, [](unsigned char byte) { return std::isprint(byte); }))
    return '"' + data + '"';
  std::string bytes;
  for (const unsigned char byte : data) bytes += print(bytes.empty() ? "%02x" : " %02x", byte);
  return bytes;
}
}  // namespace

std::string to_text(std::span<const TraceRecord> records,
                    const std::function<std::string(u32 context)>& name) {
  TableRows rows;
  for (const auto& [kind, time, context, run_time, data] : records) {
    rows.push_back({format_ticks_as_seconds(time)});
    switch (kind) {
      case TraceRecord::context_ended:
        rows.back().push_back(name(context));
        rows.back().push_back(print("ran %lu.%03lu us", run_time / 24, run_time % 24 * 1000 / 24));
        break;
      case TraceRecord::interrupts_masked: rows.back().push_back("interrupts masked"); break;
      case TraceRecord::interrupts_unmasked: rows.back().push_back("interrupts unmasked"); break;
      case TraceRecord::application_data: rows.back().push_back(printable(data)); break;
    }
  }
  return table(rows);
}

}  // namespace host
