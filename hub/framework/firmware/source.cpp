#include "hub/framework/firmware/source.h"

#include <cstring>

namespace {
// Copies whole words. Remaining bytes that do not fill a word are ignored.
void copy_words(std::byte* to, std::span<const std::byte> from) {
  for (u64 at = 0; at + sizeof(u32) <= from.size(); at += sizeof(u32)) {
    u32 word;
    std::memcpy(&word, &from[at], sizeof word);
    *reinterpret_cast<volatile u32*>(to + at) = word;
  }
}
}  // namespace

KSQ_status KSQMemorySource::read(const KSQFirmwareSegment& segment) {
  if (!segment.destination) return KSQ_ST_NOT_READY;
  if (segment.offset > image_.size() || segment.file_size > image_.size() - segment.offset)
    return KSQ_ST_INVALID;
  const auto from = image_.subspan(segment.offset, segment.file_size);
  if (segment.flags & KSQFirmwareSegment::kWordAccessOnly)
    copy_words(segment.destination, from);
  else
    std::memcpy(segment.destination, from.data(), from.size());
  return KSQ_ST_OK;
}
