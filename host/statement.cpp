/*
 * Formats packets and transcript entries as single lines of text. A packet's line starts with its
 * number and kind; for an answer, the first word of the payload follows, and the size and a
 * hexadecimal dump of the remaining bytes come last.
 */
#include "host/statement.h"

#include <algorithm>

#include "common/reader.h"
#include "host/text.h"

namespace host {
namespace {
std::string kind(const Packet& packet) {
  switch (packet.category) {
    case PacketCategory::report: return print("report %u", packet.type);
    case PacketCategory::command:
    case PacketCategory::command_with_buffers: return print("command %u", packet.type);
    case PacketCategory::response: return "answer";
  }
  // A category that matches no case is shown by its number.
  return print("packet of category %u", static_cast<u32>(packet.category));
}
}  // namespace

std::string to_text(const TranscriptEntry& statement) {
  return print("%s %s %-13s %s", seconds(statement.time).c_str(), statement.from_host ? "->" : "<-",
               statement.place.c_str(), statement.text.c_str());
}

std::string hex_bytes(std::span<const std::byte> bytes) {
  constexpr std::size_t kMax = 32;
  std::string text;
  for (const std::byte byte : bytes.first(std::min(bytes.size(), kMax)))
    text += print(" %02x", static_cast<u32>(byte));
  // Marks a shortened dump: 33 bytes give 32 values and the dots.
  return bytes.size() > kMax ? text + " ..." : text;
}

std::string describe(const Packet& packet, const std::string& type) {
  Reader payload(packet.payload);
  std::string text = print("#%u %s", packet.sequence, kind(packet).c_str());
  if (!type.empty()) text += ", " + type;
  // Reading moves the reader on, so the size and dump below leave this word out: an answer with a
  // payload of 12 bytes shows "8 bytes".
  if (packet.category == PacketCategory::response) text += print(" %#x", payload.read<u32>());
  const auto content = payload.read_bytes(payload.remaining());
  return text + print(", %zu bytes", content.size()) + (content.empty() ? "" : ":" + hex_bytes(content));
}

}  // namespace host
