#include "common/link/packet.h"

#include <gtest/gtest.h>

#include <string>

namespace {
std::span<const std::byte> bytes_of(const std::string& text) { return std::as_bytes(std::span(text)); }

std::string message(const Packet& packet, PacketVersion version) {
  const PacketHeaders headers(packet, packet.payload.size(), 0x1234, 0x3132333435363738, version);
  std::string text;
  for (const auto part : {headers.bytes(), packet.payload})
    text.append(reinterpret_cast<const char*>(part.data()), part.size());
  return text;
}

TEST(Packet, HasTheExpectedLayout) {
  const std::string payload = "data";
  const Packet packet{PacketCategory::command, 0x4243, 0x5152, 0x6162636465666768, 0x71727374, 0x8081,
                      bytes_of(payload)};
  const struct {
    PacketVersion version;
    std::string header;
  } cases[] = {
      {PacketVersion::display, {"\4\0\0\0\4\x10\x43\x42hgfedcba\x52\x51\x81\x80tsrq", 24}},
      {PacketVersion::hub, {"\4\0\0\0\2\x10\x43\x42\x52\x51hgfedcba\x81\x80tsrq", 24}},
  };
  for (const auto& [version, header] : cases) {
    const std::string text = message(packet, version);
    EXPECT_EQ(text,
              std::string("\2\x34\x12\0\0\0\0\0\x38\x37\x36\x35\x34\x33\x32\x31", 16) + header + "data");
    PacketReader reader(bytes_of(text));
    const auto read = reader.next();
    ASSERT_TRUE(read);
    EXPECT_EQ(message(*read, version), text);
    EXPECT_FALSE(reader.next());
    EXPECT_EQ(reader.remaining(), 0u);
  }
}

TEST(Packet, ReaderStopsBeforeATruncatedPacket) {
  const std::string payload = "12345";
  const std::string one = message(
      {.category = PacketCategory::report, .type = 1, .payload = bytes_of(payload)}, PacketVersion::hub);
  const std::string text = one + one.substr(16) + one.substr(16, 24 + 4);
  PacketReader reader(bytes_of(text));
  EXPECT_TRUE(reader.next() && reader.next());
  EXPECT_FALSE(reader.next());
  EXPECT_EQ(reader.remaining(), 28u);
  for (std::size_t size = 0; size < one.size(); ++size) {
    PacketReader cut(bytes_of(one).first(size));
    EXPECT_EQ(cut.has_headers(), size >= 40);
    EXPECT_FALSE(cut.next());
  }
}

TEST(Packet, RefusesUnknownVersions) {
  const std::string payload = "1";
  std::string text = message({.category = PacketCategory::report, .type = 1, .payload = bytes_of(payload)},
                             PacketVersion::hub);
  for (const std::size_t version : {0, 20}) {
    std::string other = text;
    other[version] = 5;
    PacketReader reader(bytes_of(other));
    EXPECT_FALSE(reader.next());
    EXPECT_EQ(version ? reader.version() : reader.transport_version(), 5);
  }
}
}  // namespace
