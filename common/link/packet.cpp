#include "common/link/packet.h"

#include <memory>

#include "common/reader.h"

namespace {
template <typename Header>
Header header_of(const Packet& packet, u64 payload_size, PacketVersion version) {
  Header header;
  header.size = static_cast<u32>(payload_size);
  header.version = version;
  header.kind = static_cast<u8>(static_cast<u8>(packet.category) << 4);
  header.type = packet.type;
  header.sequence = packet.sequence;
  header.time = packet.time;
  header.flags = packet.flags;
  header.response_size = packet.response_size;
  return header;
}

template <typename Header>
std::optional<Packet> read_packet(Reader& reader) {
  const auto header = reader.read<Header>();
  const auto payload = reader.read_bytes(header.size);
  if (reader.failed()) return std::nullopt;
  return Packet{header.category(),    header.type,  header.sequence, header.time,
                header.response_size, header.flags, payload};
}
}  // namespace

PacketHeaders::PacketHeaders(const Packet& packet, u64 payload_size, u16 message, u64 message_time,
                             PacketVersion version)
    : transport_{.sequence = message, .time = message_time} {
  if (version == PacketVersion::hub)
    std::construct_at(&hub_, header_of<HubPacketHeader>(packet, payload_size, version));
  else
    std::construct_at(&display_, header_of<DisplayPacketHeader>(packet, payload_size, version));
}

PacketReader::PacketReader(std::span<const std::byte> message, std::optional<PacketVersion> version) {
  Reader reader(message);
  transport_version_ = reader.read<TransportHeader>().version;
  remaining_ = message.last(reader.remaining());
  const PacketVersion first = reader.read<PacketHeaderBase>().version;
  version_ = static_cast<u8>(version.value_or(first));
  has_headers_ = !reader.failed() && remaining_.size() >= sizeof(HubPacketHeader);
}

std::optional<Packet> PacketReader::next() {
  if (transport_version_ != TransportHeader::kVersion || version_ < 2 || version_ > 4) return std::nullopt;
  Reader reader(remaining_);
  const auto packet = version_ == static_cast<u8>(PacketVersion::hub)
                          ? read_packet<HubPacketHeader>(reader)
                          : read_packet<DisplayPacketHeader>(reader);
  if (packet) remaining_ = remaining_.last(reader.remaining());
  return packet;
}
