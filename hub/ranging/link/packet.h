// Packets between the hub and the radio. They have sequence numbers and checksums, and the radio answers each command
// of the hub with one response.
#pragma once
#include <cstring>
#include <span>

#include "common/crc16.h"

enum class RadioPacketType : u8 { command = 1, response = 2, event = 3 };

struct [[gnu::packed]] KessaOSPacket {
  static constexpr u16 kMagic = 0xABCD;
  static constexpr u32 kHeaderSize = 16, kMaxSize = 128;
  static constexpr u32 kEndpointCount = 6;  // number of the radio's endpoints

  u16 magic = kMagic;
  u8 endpoint = 0;
  RadioPacketType type{};
  u8 length = kHeaderSize;
  u16 sequence = 0;
  u16 check = 0;
  u8 is_response = 0;
  u16 answers = 0;  // the sequence number of the command that this response answers
  u32 reserved = 0;
  std::byte payload[kMaxSize - kHeaderSize] = {};

  KessaOSPacket() = default;
  KessaOSPacket(u8 endpoint, RadioPacketType type, u16 sequence, std::span<const std::byte> message,
                u16 answers = 0)
      : endpoint(endpoint),
        type(type),
        length(static_cast<u8>(kHeaderSize + message.size())),
        sequence(sequence),
        is_response(type == RadioPacketType::response),
        answers(answers) {
    std::memcpy(payload, message.data(), message.size());
    check = checksum();
  }

  std::span<const std::byte> bytes() const { return std::as_bytes(std::span(this, 1)).first(length); }
  std::span<const std::byte> message() const { return std::span(payload).first(length - kHeaderSize); }
  u16 checksum() const {  // computes the checksum; `length` must be valid
    KessaOSPacket copy = *this;
    copy.check = 0;
    u16 check = 0;
    HMX_crc16_update(copy.bytes().data(), copy.length, &check);
    return check;
  }
};
static_assert(sizeof(KessaOSPacket) == KessaOSPacket::kMaxSize);

enum class RadioPacketError : u8 {
  none,
  sequence_gap,  // a sequence number is missing before this packet, but the packet itself is valid
  wrong_magic,
  too_long,
  wrong_response_flag,
  wrong_checksum,
  unexpected_response,
  wrong_type,
  wrong_endpoint,
  other,
  too_short,
};
RadioPacketError check(const KessaOSPacket& packet);

// Header of an access to the radio's bus. The data follows the header, in either direction.
enum class RadioAccess : u8 { read = 0x40, packet = 0x80, write = 0xC0 };
struct [[gnu::packed]] RadioAccessHeader {
  u8 reserved = 0;
  u16 index = 0;  // index of the first register
  RadioAccess access{};
};

// A frame that the radio transmits on its own initiative.
struct RadioFrame {
  u32 reserved = 0;
  KessaOSPacket packet;
};
static_assert(sizeof(RadioFrame) == 132);
