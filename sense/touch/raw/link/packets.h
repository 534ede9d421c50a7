// The data format between the touch controller and the firmware. Each transfer begins with a header, which contains the
// direction, followed by a message. A message is a packet or a block of packets.
#pragma once
#include <algorithm>

#include "sense/platform/dock/packet.h"

struct ZemblaTransfer {
  enum Operation : u8 { write = 1, read = 2 } operation;
  enum Target : u8 { flipboard = 1, fifo = 2, control = 3 } target;
  u16 length;  // length of the message
  u32 spare = 0;
};
static_assert(sizeof(ZemblaTransfer) == 8);

struct ZemblaPacket {
  u8 packet_class = 8;
  u8 type = 1;
  u16 length;  // length of the payload
  u8 sequence = 0;
  u8 reserved = 0;
  u8 command = 0;
  u8 status = 0;
};
static_assert(sizeof(ZemblaPacket) == 8);

constexpr u32 kMaxTransferSize = 2048, kMaxZemblaReplySize = 520;  // sizes of messages
constexpr u32 kMaxBlockSize = 8 * kMaxTransferSize;                // room for the frames of one second
constexpr u32 zembla_packet_size(u32 payload) {
  return static_cast<u32>(sizeof(ZemblaPacket) + sizeof(u32)) + dock_padded_size(payload);
}

inline u32 zembla_checksum(std::span<const u8> message) {
  DockChecksum sum;
  sum.add(message.first(message.size() - sizeof(u32)));
  return sum.value();
}
inline bool has_valid_checksum(std::span<const u8> message) {
  u32 checksum;
  std::memcpy(&checksum, message.last(sizeof checksum).data(), sizeof checksum);
  return checksum == zembla_checksum(message);
}

// Writes a packet to a message. The checksum is at the end of the message.
inline void write_packet(std::span<u8> message, const ZemblaPacket& header, std::span<const u8> payload) {
  std::ranges::fill(message, u8{0});
  std::memcpy(message.data(), &header, sizeof header);
  std::ranges::copy(payload, message.begin() + sizeof header);
  const u32 checksum = zembla_checksum(message);
  std::memcpy(message.last(sizeof checksum).data(), &checksum, sizeof checksum);
}
