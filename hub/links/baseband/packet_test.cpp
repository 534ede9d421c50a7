#include "hub/links/baseband/packet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "common/bytes.h"
#include "common/crc16.h"
#include "kernel/native/stopped.h"

void HMX_assert_fail(u64 value, const char*, u32) { throw Stopped(std::to_string(value)); }

namespace {
using ParseResult = UartBasebandPacket::ParseResult;
using Text = std::vector<std::byte>;

Text bytes(std::initializer_list<int> values) {
  Text result;
  for (const int value : values) result.push_back(std::byte(value));
  return result;
}

Text frame(u8 type, u8 sequence, Bytes payload) {
  StoredPacket<256> packet;
  packet.init(type, false);
  packet.append(payload);
  packet.seal(sequence);
  return {packet.frame().begin(), packet.frame().end()};
}

TEST(BasebandPacket, HasTheBasebandsFormat) {
  u16 check = 0xFFFF;
  HMX_crc16_update(std::as_bytes(std::span("123456789")).data(), 9, &check);
  EXPECT_EQ(check, 0x4B37);

  const Text sealed = frame(32, 7, bytes({1, 2, 3}));
  check = 0xFFFF;
  HMX_crc16_update(sealed.data(), 11, &check);
  EXPECT_EQ(sealed, bytes({'O', 'C', 'P', 32, 13, 0, 0, 7, 1, 2, 3, check & 0xFF, check >> 8}));
}

struct Received {
  u8 type, sequence;
  Text payload;
  bool operator==(const Received&) const = default;
};

// Parses a stream like the link does, `at_once` bytes at a time.
std::vector<Received> receive(Bytes stream, u64 at_once, int* invalid = nullptr) {
  StoredPacket<256> packet;
  std::vector<Received> frames;
  while (!stream.empty()) {
    const Bytes part = stream.first(std::min({at_once, stream.size(), packet.free_space().size()}));
    if (part.empty()) throw std::runtime_error("the packet is full");
    stream = stream.subspan(part.size());
    std::ranges::copy(part, packet.free_space().begin());
    packet.received(part.size());
    for (ParseResult parsed; (parsed = packet.parse()) != ParseResult::incomplete; packet.consume()) {
      if (parsed == ParseResult::complete)
        frames.push_back(
            {packet.type(), packet.sequence(), {packet.payload().begin(), packet.payload().end()}});
      else if (invalid)
        ++*invalid;
    }
  }
  return frames;
}

TEST(BasebandPacket, FramesAreReceivedHoweverTheDataIsSplit) {
  std::mt19937 random{1};
  for (const u64 at_once : {1, 3, 7, 64, 256}) {
    Text stream;
    std::vector<Received> sent;
    for (u8 i = 0; i < 50; ++i) {
      stream.resize(stream.size() + random() % 5, std::byte{'O'});  // bytes between the frames
      Text payload(random() % 246);
      for (std::byte& byte : payload) byte = std::byte(random() % 256);
      const Text text = frame(i, static_cast<u8>(i + 1), payload);
      stream.insert(stream.end(), text.begin(), text.end());
      sent.push_back({i, static_cast<u8>(i + 1), payload});
    }
    EXPECT_EQ(receive(stream, at_once), sent) << at_once;
  }
}

TEST(BasebandPacket, DamagedFramesAreReportedAndSkipped) {
  const Text good = frame(32, 1, bytes({1, 2, 3}));
  const struct {
    const char* what;
    Text damaged;
  } cases[] = {
      {"a wrong byte", bytes({'O', 'C', 'P', 32, 13, 0, 0, 7, 1, 2, 3, 0, 0})},
      {"longer than any", bytes({'O', 'C', 'P', 32, 1, 1, 0, 7})},
      {"shorter than its header", bytes({'O', 'C', 'P', 32, 9, 0, 0, 7})},
  };
  for (const auto& [what, damaged] : cases) {
    Text stream = damaged;
    stream.insert(stream.end(), good.begin(), good.end());
    int invalid = 0;
    EXPECT_EQ(receive(stream, 1, &invalid), (std::vector<Received>{{32, 1, bytes({1, 2, 3})}})) << what;
    EXPECT_EQ(invalid, 1) << what;
  }
}

TEST(BasebandPacket, IdentifiesWakeAndSleepCommands) {
  const Text prefix = bytes({1, 2, 3, 4, 5});
  StoredPacket<64> command;
  command.buildLinkCommand(BasebandCommand::wake, prefix, {});
  EXPECT_EQ(command.linkCommandResult(), BasebandCommand::wake);
  EXPECT_EQ(command.payload().size(), 1 + prefix.size());
  command.buildLinkCommand(BasebandCommand::sleep, prefix, {});
  EXPECT_EQ(command.linkCommandResult(), BasebandCommand::sleep);
  EXPECT_EQ(command.payload().size(), 1u);
  command.init(kBasebandMotion, false);
  command.append(bytes({1}));
  EXPECT_EQ(command.linkCommandResult(), BasebandCommand::none);
}
}  // namespace
