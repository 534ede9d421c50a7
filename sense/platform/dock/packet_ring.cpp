#include "sense/platform/dock/packet_ring.h"

#include <algorithm>

bool PacketRing::add(DockHeader header, std::span<const comm_iovec> payload) {
  u32 length = 0;
  for (const comm_iovec& part : payload) length += part.length;
  header.length = static_cast<u16>(dock_padded(length));
  const u32 start = committed_;
  if (size() - 1 - used() < sizeof header + header.length + sizeof(u32)) {
    ++overflows;
    return false;
  }
  constexpr u8 kPadding[kDockGranule] = {};
  u32 at = put(start, &header, sizeof header);
  for (const comm_iovec& part : payload) at = put(at, part.bytes, part.length);
  at = put(at, kPadding, header.length - length);
  const u32 sum = checksum(start, at);
  committed_ = put(at, &sum, sizeof sum);
  most_used = std::max(most_used, used());
  return true;
}

u32 PacketRing::put(u32 at, const void* bytes, u32 length) {
  if (!length) return at;
  const u32 first = std::min(length, size() - at);
  std::memcpy(&space_[at], bytes, first);
  std::memcpy(space_.data(), static_cast<const u8*>(bytes) + first, length - first);
  return advance(at, length);
}

u32 PacketRing::checksum(u32 from, u32 to) const {
  DockChecksum sum;
  if (to < from) {
    sum.add(space_.subspan(from));
    from = 0;
  }
  sum.add(space_.subspan(from, to - from));
  return sum.value();
}

std::span<const u8> PacketRing::next() const {
  const u32 read = read_;
  return space_.subspan(read, std::min(used(), size() - read));
}
