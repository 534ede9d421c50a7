#include "sense/platform/dock/packet_ring.h"

#include <algorithm>

bool PacketRing::add(DockHeader header, std::span<const comm_iovec> payload, u32 reserved) {
  u32 length = 0;
  for (const comm_iovec& part : payload) length += part.length;
  header.length = static_cast<u16>(dock_padded_size(length));
  const u32 start = committed_, packet = static_cast<u32>(sizeof header + sizeof(u32)) + header.length;
  const u32 used = distance(read_, start);
  if (size() - 1 - used < packet + reserved) {
    ++overflows;
    return false;
  }
  constexpr u8 kPadding[kDockAlignment] = {};
  u32 at = write(start, &header, sizeof header);
  for (const comm_iovec& part : payload) at = write(at, part.bytes, part.length);
  at = write(at, kPadding, header.length - length);
  const u32 sum = checksum(start, at);
  committed_ = write(at, &sum, sizeof sum);
  max_used = std::max(max_used, used + packet);
  return true;
}

u32 PacketRing::write(u32 at, const void* bytes, u32 length) {
  if (!length) return at;
  const u32 first = std::min(length, size() - at);
  std::memcpy(&space_[at], bytes, first);
  if (first < length) std::memcpy(space_.data(), static_cast<const u8*>(bytes) + first, length - first);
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

std::span<const u8> PacketRing::next(u32 skipped, u32 length) const {
  const u32 from = advance(read_, skipped);
  return space_.subspan(from, std::min(length, size() - from));
}

u32 PacketRing::packet_size(u32 at) const {
  u16 length;  // in the first word of the header, which never wraps around
  std::memcpy(&length, &space_[at + offsetof(DockHeader, length)], sizeof length);
  return static_cast<u32>(sizeof(DockHeader) + sizeof(u32)) + length;
}

u32 PacketRing::incomplete_bytes(u32 sent) const {
  for (u32 at = read_; sent;) {
    const u32 packet = packet_size(at);
    if (packet > sent) break;
    at = advance(at, packet);
    sent -= packet;
  }
  return sent;
}
