#include "sense/platform/interfaces/record_reports.h"

#include <algorithm>

namespace {
#pragma pack(push, 1)
struct RecordHeader {
  u8 id;
  u32 type;
  u16 sequence;
  u64 time;
  u8 tag;
  u16 length;  // length of the complete record
};
struct ShortReport {
  RecordHeader head;
  u8 data[16];
};
struct FragmentReport {
  RecordHeader head;
  u16 offset, size;
  u8 data[512];
};
#pragma pack(pop)
static_assert(sizeof(ShortReport) == 34 && sizeof(FragmentReport) == 534);

RecordHeader make_header(const DeviceRecord& record, u8 id, u16& sequence) {
  return {id, record.type, sequence++, record.time, record.tag, static_cast<u16>(record.data.size())};
}

// Not inlined, so that send_record() needs little stack for short records: threads with small stacks send only these.
[[gnu::noinline]] u32 send_fragment(const DeviceRecord& record, std::size_t offset, u16& sequence,
                                    u32 (*send)(const void* report, u32 length)) {
  constexpr u8 kFragment = 0x90;
  const std::size_t size = std::min(record.data.size() - offset, sizeof FragmentReport::data);
  FragmentReport report{
      make_header(record, kFragment, sequence), static_cast<u16>(offset), static_cast<u16>(size), {}};
  std::ranges::copy(record.data.subspan(offset, size), report.data);
  return send(&report, sizeof report);
}
}  // namespace

u32 send_record(const DeviceRecord& record, u16& short_sequence, u16& fragment_sequence,
                u32 (*send)(const void* report, u32 length)) {
  constexpr u8 kShort = 0x91;
  if (record.data.size() <= sizeof ShortReport::data) {
    ShortReport report{make_header(record, kShort, short_sequence), {}};
    std::ranges::copy(record.data, report.data);
    return send(&report, sizeof report);
  }
  u32 result = 0;
  for (std::size_t offset = 0; offset < record.data.size(); offset += sizeof FragmentReport::data)
    result = send_fragment(record, offset, fragment_sequence, send);
  return result;
}
