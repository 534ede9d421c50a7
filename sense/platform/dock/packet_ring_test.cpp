#include "sense/platform/dock/packet_ring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <vector>

namespace {
// Packets that consist of several parts must be read completely and in order, regardless of the size of each read.
TEST(PacketRing, KeepsPacketsComplete) {
  alignas(u32) u8 space[256];
  PacketRing ring(space, 100);
  std::mt19937 random(1);
  std::deque<std::vector<u8>> sent;
  std::vector<u8> received;
  u32 packets = 0, refusals = 0;
  while (packets < 2000) {
    std::vector<u8> payload(random() % 60);
    for (u8& byte : payload) byte = static_cast<u8>(random());
    const u32 cut = payload.empty() ? 0 : static_cast<u32>(random() % payload.size());
    const comm_iovec parts[] = {{payload.data(), cut},
                                {payload.data() + cut, static_cast<u32>(payload.size()) - cut}};
    const u32 size = 12 + dock_padded_size(static_cast<u32>(payload.size())), room = 255 - ring.used();
    const bool is_added = ring.add({.type = kDockReport, .tag = 5, .interface = 3}, parts);
    EXPECT_EQ(is_added, size <= room);
    EXPECT_EQ(ring.has_reached_threshold(), ring.used() >= 100);
    if (is_added)
      sent.push_back(payload);
    else
      ++refusals;

    for (u32 wanted = random() % 80 & ~3u; wanted && ring.used();) {
      const auto next = ring.next(0, std::min(wanted, ring.used()));
      received.insert(received.end(), next.begin(), next.end());
      ring.remove(static_cast<u32>(next.size()));
      wanted -= static_cast<u32>(next.size());
    }
    while (received.size() >= 12u && received.size() >= 12u + received[2]) {
      const u32 length = received[2];
      DockChecksum sum;
      sum.add(std::span(received).first(8 + length));
      u32 checksum;
      std::memcpy(&checksum, &received[8 + length], sizeof checksum);
      ASSERT_EQ(checksum, sum.value());
      std::vector<u8> expected = sent.front();
      expected.resize(length);
      ASSERT_EQ(std::vector<u8>(received.begin() + 8, received.begin() + 8 + length), expected);
      sent.pop_front();
      received.erase(received.begin(), received.begin() + 12 + length);
      ++packets;
    }
  }
  EXPECT_EQ(ring.overflows, refusals);
  EXPECT_GT(refusals, 0u);
}
}  // namespace
