#include "hub/ranging/link/packet.h"

RadioPacketError check(const KessaOSPacket& packet) {
  using enum RadioPacketError;
  if (packet.magic != KessaOSPacket::kMagic) return magic;
  if (packet.length > KessaOSPacket::kMaxSize) return too_long;
  if (packet.check != packet.checksum()) return checksum;
  if (packet.length < KessaOSPacket::kHeaderSize) return too_short;
  if (packet.type != RadioPacketType::response && packet.type != RadioPacketType::event) return type;
  if (packet.is_response != (packet.type == RadioPacketType::response)) return response_flag;
  return packet.endpoint < KessaOSPacket::kEndpointCount ? none : endpoint;
}
