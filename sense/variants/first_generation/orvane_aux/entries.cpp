// Converts the samples of a record to entries for the host.
#include <algorithm>
#include <span>

#include "sense/front_ends/signed_value.h"
#include "sense/kelsund/entry_report.h"
#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

namespace {
#pragma pack(push, 1)
struct Info {
  u32 first_scale, second_scale;
  u8 range, zero;
  u8 filter, shift, value3, value6;
};
struct Entry {
  KelsundEntryHeader head;
  s16 a, b;
  s32 c, d, e;
};
#pragma pack(pop)
static_assert(sizeof(Info) == 14 && sizeof(Entry) == 28);

constinit KelsundEntryReport<0x42, Info, Entry> report;
u16 next_entry;

enum EntryFlag : u32 {
  kFromOtherSource = 0x40,
  kSecondSourceSelected = 0x80,
  kInFirstWindow = 0x200,
  kInSecondWindow = 0x400,
  kUnknownTagBit39 = 0x4000,
  kSingleMeasurement = 0x6000,
  kStepsEnabled = 0x8000
};
enum EntryDetailFlag : u32 {
  kUnknownDetailBit1 = 2,
  kUnknownDetailBit2 = 4,
  kUnknownDetailBit6 = 64,
  kTimeSyncLost = 128
};

Info make_report_info(const kelsund_record& record) {
  constexpr u8 kRanges[] = {7, 8, 0, 9, 1, 2, 3, 4};
  return {record.first_scale, record.second_scale, kRanges[record.range], record.zero,
          record.filter,      record.shift,        record.value3,         record.value6};
}

constexpr u32 flag_if(u64 bit, u32 flag) { return bit ? flag : 0; }
u32 detail_flags_of_tag(const auto& tag) {
  return flag_if(tag.detail_bit1, kUnknownDetailBit1) | flag_if(tag.detail_bit2, kUnknownDetailBit2) |
         flag_if(tag.detail_bit6, kUnknownDetailBit6);
}
u32 time_sync_flag(const kelsund_record& record) {
  return flag_if(record.flags & kKelsundTimeSyncLost, kTimeSyncLost);
}

struct FlagMapping {
  u32 from, to;
};
u32 translate_flags(u32 flags, std::span<const FlagMapping> pairs) {
  u32 translated = flag_if(!(flags & kSampleFromAuxFrontEnd), kFromOtherSource);
  for (const auto& [from, to] : pairs)
    if (flags & from) translated |= to;
  return translated;
}

// Completes a change of the mode. If no mode was active, the change ends with the first record of the new mode,
// otherwise with the last record of the old one.
u32 confirm_pending_mode(const kelsund_record& record) {
  if (!kelsund_mode.is_change_pending()) return 0;
  if (!kelsund_mode.current) {
    kelsund_mode_settle();
    next_entry = 0;
    return kKelsundFirstEntry;
  }
  const bool ends = AuxSingleSampleTag{record.single_sample.measured.tag}.is_last != 0 ||
                    std::ranges::any_of(record.samples, [](const kelsund_record::Sample& sample) {
                      return sample.measured.full_tag().is_last != 0;
                    });
  if (!ends && !(record.flags & kKelsundRestarted)) return 0;
  kelsund_mode_settle();
  return kKelsundLastEntry;
}

void add_single_sample_entry(const kelsund_record& record, u32 stream_flags) {
  constexpr FlagMapping kSources[] = {{kSampleSecondSourceSelected, kSecondSourceSelected},
                                      {kSampleFirstSourceSelected, kKelsundSharedClock}};
  const AuxSingleSampleTag tag{record.single_sample.measured.tag};
  if (!tag.is_valid) return;
  const u64 value = record.single_sample.measured.value;
  Entry entry{.head = {.sequence = next_entry++,
                       .zero = 0,
                       .flags = stream_flags | kSingleMeasurement |
                                translate_flags(record.single_sample.flags, kSources),
                       .detail = detail_flags_of_tag(tag) | time_sync_flag(record)},
              .a = static_cast<s16>(signed_value<10>(value >> 48)),
              .b = static_cast<s16>(signed_value<10>(value >> 58 | u64{tag.b_high} << 6)),
              .c = 0,
              .d = signed_value<24>(value),
              .e = signed_value<24>(value >> 24)};
  if (record.flags & kKelsundRestarted) entry.head.flags |= kKelsundAfterRestart;
  report.append(entry, make_report_info(record), record.single_sample.time);
}

Entry make_entry(const kelsund_record::Sample& sample) {
  constexpr FlagMapping kFlags[] = {{kSampleSecondSourceSelected, kSecondSourceSelected},
                                    {kSampleFirstSourceSelected, kKelsundSharedClock},
                                    {kSampleInFirstWindow, kInFirstWindow},
                                    {kSampleInSecondWindow, kInSecondWindow},
                                    {kSampleStepsEnabled, kStepsEnabled}};
  const AuxTag tag = sample.measured.full_tag();
  const u64 value = sample.measured.value;
  return {.head = {.sequence = next_entry++,
                   .zero = 0,
                   .flags = translate_flags(sample.flags, kFlags) | flag_if(tag.bit39, kUnknownTagBit39),
                   .detail = detail_flags_of_tag(tag)},
          .a = static_cast<s16>(signed_value<10>(tag.a)),
          .b = static_cast<s16>(signed_value<10>(tag.b)),
          .c = signed_value<24>(value),
          .d = signed_value<24>(value >> 24),
          .e = signed_value<24>(value >> 48 | u64{tag.e_high} << 16)};
}
}  // namespace

void kelsund_record_client(const kelsund_record& record) {
  const u32 stream_flags = confirm_pending_mode(record);
  if (record.flags & kKelsundHasSingleSample) {
    add_single_sample_entry(record, stream_flags);
    return;
  }
  const Info info = make_report_info(record);
  for (u32 i = 0; i < record.count; ++i) {
    Entry entry = make_entry(record.samples[i]);
    entry.head.detail |= time_sync_flag(record);
    if (!i) entry.head.flags |= stream_flags & kKelsundFirstEntry;
    if (!i && record.flags & kKelsundRestarted) entry.head.flags |= kKelsundAfterRestart;
    if (i + 1 == record.count) entry.head.flags |= stream_flags & kKelsundLastEntry;
    report.append(entry, info, record.samples[i].time);
  }
}
