// A ring of packets for the host. One writer at a time adds complete packets, and one reader removes bytes, even while
// a packet is being written.
#pragma once
#include <atomic>

#include "common/saturating.h"
#include "sense/platform/dock/packet.h"

// A part of a message.
struct comm_iovec {
  const void* bytes;
  u32 length;
};

class PacketRing {
 public:
  // The size must be a multiple of a word. `threshold`: number of bytes at which sending is worthwhile.
  constexpr explicit PacketRing(std::span<u8> space, u32 threshold = 0)
      : threshold_(threshold), space_(space) {}

  // Appends a packet, after setting the payload's length in its header. Returns false if there is no room, or if fewer
  // than `reserved` bytes would stay free.
  bool add(DockHeader header, std::span<const comm_iovec> payload, u32 reserved = 0);

  // Returns the next `length` bytes after `skipped` bytes, or fewer if they wrap around.
  std::span<const u8> next(u32 skipped, u32 length) const;
  u32 first_packet_size() const { return packet_size(read_); }
  // Returns how many of the next `sent` bytes belong to a packet that continues behind them.
  u32 incomplete_bytes(u32 sent) const;
  void remove(u32 bytes) { read_ = advance(read_, bytes); }

  u32 used() const { return distance(read_, committed_); }
  bool has_reached_threshold() const { return used() >= threshold_; }
  u32 size() const { return static_cast<u32>(space_.size()); }

  u32 max_used = 0;
  SaturatingCounter overflows;

 private:
  u32 advance(u32 index, u32 bytes) const { return (index + bytes) % size(); }
  u32 distance(u32 from, u32 to) const { return to >= from ? to - from : to + size() - from; }
  u32 write(u32 at, const void* bytes, u32 length);
  u32 checksum(u32 from, u32 to) const;
  u32 packet_size(u32 at) const;

  const u32 threshold_;
  const std::span<u8> space_;
  std::atomic<u32> read_ = 0, committed_ = 0;
};
