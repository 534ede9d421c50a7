#include "sense/platform/interfaces/record_reports.h"

#include <algorithm>

namespace {
#pragma pack(push, 1)
struct Head {
  u8 id;
  u32 type;
  u16 sequence;
  u64 time;
  u8 tag;
  u16 length;  // of the whole record
};
struct ShortReport {
  Head head;
  u8 data[16];
};
struct PieceReport {
  Head head;
  u16 offset, size;
  u8 data[512];
};
#pragma pack(pop)
static_assert(sizeof(ShortReport) == 34 && sizeof(PieceReport) == 534);
}  // namespace

u32 send_record(const DeviceRecord& record, u16& short_sequence, u16& piece_sequence,
                u32 (*send)(const void* report, u32 length)) {
  constexpr u8 kShort = 0x91, kPiece = 0x90;
  const std::size_t length = record.data.size();
  const auto head = [&](u8 id, u16& sequence) {
    return Head{id, record.type, sequence++, record.time, record.tag, static_cast<u16>(length)};
  };
  if (length <= sizeof ShortReport::data) {
    ShortReport report{head(kShort, short_sequence), {}};
    std::ranges::copy(record.data, report.data);
    return send(&report, sizeof report);
  }
  u32 result = 0;
  for (std::size_t offset = 0; offset < length; offset += sizeof PieceReport::data) {
    const auto piece = record.data.subspan(offset, std::min(length - offset, sizeof PieceReport::data));
    PieceReport report{
        head(kPiece, piece_sequence), static_cast<u16>(offset), static_cast<u16>(piece.size()), {}};
    std::ranges::copy(piece, report.data);
    result = send(&report, sizeof report);
  }
  return result;
}
