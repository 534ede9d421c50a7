#include "hub/ranging/link/packet.h"

RadioPacketError check(const KessaOSPacket& packet) {
  using enum RadioPacketError;
  if (packet.magic != KessaOSPacket::kMagic) return wrong_magic;
  if (packet.length > KessaOSPacket::kMaxSize) return too_long;
  if (packet.check != packet.checksum()) return wrong_checksum;
  if (packet.length < KessaOSPacket::kHeaderSize) return too_short;
  if (packet.type != RadioPacketType::response && packet.type != RadioPacketType::event) return wrong_type;
  if (packet.is_response != (packet.type == RadioPacketType::response)) return wrong_response_flag;
  return packet.endpoint < KessaOSPacket::kEndpointCount ? none : wrong_endpoint;
}
