// What travels in the records of a ring: a message is a transport header and one packet or several, each a header and its
// payload. The display's packets for its host have another order of fields than all others.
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
  u16 sequence = 0;  // of the messages of one sender
  u8 unused[5] = {};
  u64 time = 0;
};
static_assert(sizeof(TransportHeader) == 16);

enum class PacketVersion : u8 {
  hub = 2,       // the always-on processor and whoever speaks to it
  display3 = 3,  // as the next, but for descriptors of buffers
  display = 4,
};

enum class PacketCategory : u8 {
  report = 0,
  command = 1,               // the payload begins with a word without meaning
  response = 2,              // with the status
  command_with_buffers = 3,  // with places in memory
};

struct [[gnu::packed]] PacketStart {
  u32 size = 0;  // of the payload
  PacketVersion version;
  u8 kind = 0;  // the category in the upper half
  u16 type = 0;

  constexpr PacketCategory category() const { return PacketCategory(kind >> 4); }
};
struct [[gnu::packed]] HubPacketHeader : PacketStart {
  u16 sequence = 0;
  u64 time = 0;
  u16 flags = 0;
  u32 response_size = 0;
};
struct [[gnu::packed]] DisplayPacketHeader : PacketStart {
  u64 time = 0;
  u16 sequence = 0;
  u16 flags = 0;
  u32 response_size = 0;
};
static_assert(sizeof(HubPacketHeader) == 24 && sizeof(DisplayPacketHeader) == 24);

struct Packet {
  PacketCategory category;
  u16 type = 0;
  u16 sequence = 0;  // a response has its command's
  u64 time = 0;
  u32 response_size = 0;  // that the sender of a command takes at most
  u16 flags = 0;
  std::span<const std::byte> payload = {};
};

// What comes before the payload of a message with one packet.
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

// Takes a message apart. The payloads lie where the message lies.
class PacketReader {
 public:
  explicit PacketReader(std::span<const std::byte> message);

  bool has_headers() const { return has_headers_; }            // else it is too short for any packet
  u8 transport_version() const { return transport_version_; }  // 2 is the only one
  u8 version() const { return version_; }                      // of the first packet; 2, 3 or 4

  // Nothing either if the versions are unknown, or if a packet is longer than the rest.
  std::optional<Packet> next();
  std::size_t left() const { return rest_.size(); }

 private:
  std::span<const std::byte> rest_;
  bool has_headers_ = false;
  u8 transport_version_ = 0, version_ = 0;
};
