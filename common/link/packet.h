// The content of a ring's records: a message is a transport header and one or more packets, each with a header and a
// payload. Packets between the display and its host order the header's fields differently from all others.
//
//   const PacketHeaders headers({PacketCategory::report, 0x30}, payload.size(), ++messages, now, PacketVersion::hub);
//   iop_ringbuffer_write(&ring, std::array{headers.bytes(), payload}, interface, 0);
//
//   for (PacketReader packets(record.payload); const auto packet = packets.next();) ...
#pragma once
#include <cstddef>
#include <optional>
#include <span>

#include "common/types.h"

struct [[gnu::packed]] TransportHeader {
  static constexpr u8 kVersion = 2;

  u8 version = kVersion;
  u16 sequence = 0;  // counts the messages of one sender
  u8 unused[5] = {};
  u64 time = 0;
};
static_assert(sizeof(TransportHeader) == 16);

enum class PacketVersion : u8 {
  hub = 2,         // the always-on processor and its peers
  display_v3 = 3,  // like `display`, with other buffer descriptors
  display = 4,
};

enum class PacketCategory : u8 {
  report = 0,
  command = 1,               // the payload begins with an unused word
  response = 2,              // the payload begins with the status
  command_with_buffers = 3,  // with descriptors of buffers in memory
};

struct [[gnu::packed]] PacketHeaderBase {
  u32 size = 0;  // size of the payload
  PacketVersion version;
  u8 kind = 0;  // the upper half is the category
  u16 type = 0;

  constexpr PacketCategory category() const { return PacketCategory(kind >> 4); }
};
struct [[gnu::packed]] HubPacketHeader : PacketHeaderBase {
  u16 sequence = 0;
  u64 time = 0;
  u16 flags = 0;
  u32 response_size = 0;
};
struct [[gnu::packed]] DisplayPacketHeader : PacketHeaderBase {
  u64 time = 0;
  u16 sequence = 0;
  u16 flags = 0;
  u32 response_size = 0;
};
static_assert(sizeof(HubPacketHeader) == 24 && sizeof(DisplayPacketHeader) == 24);

struct Packet {
  PacketCategory category;
  u16 type = 0;
  u16 sequence = 0;  // a response has the number of its command
  u64 time = 0;
  u32 response_size = 0;  // largest response that the command's sender accepts
  u16 flags = 0;
  std::span<const std::byte> payload = {};
};

// The headers of a message with a single packet.
class PacketHeaders {
 public:
  PacketHeaders(const Packet& packet, u64 payload_size, u16 message, u64 message_time, PacketVersion version);

  std::span<const std::byte> bytes() const { return std::as_bytes(std::span(this, 1)); }

 private:
  TransportHeader transport_;
  union {
    HubPacketHeader hub_;
    DisplayPacketHeader display_;
  };
};
static_assert(sizeof(PacketHeaders) == 40);

// Splits a message into its packets. Payloads point into the message.
class PacketReader {
 public:
  // If the version of the packets is given, the one in their headers is ignored.
  explicit PacketReader(std::span<const std::byte> message, std::optional<PacketVersion> version = {});

  bool has_headers() const { return has_headers_; }  // false: the message is too short for any packet
  u8 transport_version() const { return transport_version_; }  // only version 2 exists
  u8 version() const { return version_; }                      // version of the first packet: 2, 3 or 4

  // Returns nothing after the last packet, for unknown versions, and for packets longer than the remaining message.
  std::optional<Packet> next();
  std::size_t remaining() const { return remaining_.size(); }

 private:
  std::span<const std::byte> remaining_;
  bool has_headers_ = false;
  u8 transport_version_ = 0, version_ = 0;
};
