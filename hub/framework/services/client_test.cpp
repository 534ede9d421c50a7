// needs: hub/framework/shared_region.cpp hub/native/memory.cpp
#include "hub/framework/services/client.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {
std::vector<int> to_ints(std::span<const std::byte> bytes) {
  std::vector<int> values;
  for (const std::byte byte : bytes) values.push_back(std::to_integer<int>(byte));
  return values;
}

TEST(PingPongBuffer, NeverOverwritesTheNewestRecord) {
  constexpr u32 kMaxSize = 52, kHalf = 64, kSize = 64 + 2 * kHalf;
  alignas(64) std::array<std::byte, kSize> memory{};
  PingPongBuffer buffer;
  const u64 address = reinterpret_cast<u64>(memory.data());
  EXPECT_EQ(buffer.map(address, kSize, kMaxSize + 1), IoStatus::bad_argument);
  ASSERT_EQ(buffer.map(address, kSize, kMaxSize), IoStatus::ok);
  for (u32 i = 0; i < 4; ++i) {
    const std::array<std::byte, 2> first{std::byte(i), std::byte{7}}, second{std::byte{8}, std::byte{9}};
    buffer.write(100 + i, std::array{Bytes(first), Bytes(second)});
    u32 newest, length;
    u64 tag;
    std::memcpy(&newest, memory.data(), sizeof newest);
    std::memcpy(&tag, memory.data() + newest, sizeof tag);
    std::memcpy(&length, memory.data() + newest + 8, sizeof length);
    EXPECT_EQ(newest, 64 + i % 2 * kHalf);
    EXPECT_EQ(tag, 100 + i);
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(to_ints(std::span(memory).subspan(newest + 12, 4)), (std::vector<int>{int(i), 7, 8, 9}));
  }
  const std::array<std::byte, 2 * kHalf> too_long{};
  memory.back() = std::byte{1};
  // This record is written to the first half. It is too long, and must not overwrite the end of the second half.
  buffer.write(0, std::array{Bytes(too_long)});
  EXPECT_EQ(memory.back(), std::byte{1});
}

TEST(HMXRecordRing, KeepsTheNewestRecords) {
  HMXRecordRing ring(3, 2);
  std::array<std::byte, 8> storage, out;
  const auto write = [&](int from, int count) {
    std::vector<std::byte> records;
    for (int i = 0; i < count; ++i) records.insert(records.end(), 2, std::byte(from + i));
    return ring.write(records);
  };
  EXPECT_FALSE(write(1, 1)) << "no storage";
  EXPECT_FALSE(ring.attachStorage(std::span(storage).first(5)));
  ASSERT_TRUE(ring.attachStorage(storage));
  const auto content = [&] { return to_ints(std::span(out).first(ring.read(out))); };
  EXPECT_EQ(content(), std::vector<int>());
  EXPECT_TRUE(write(1, 2));
  EXPECT_EQ(content(), (std::vector<int>{1, 1, 2, 2}));
  EXPECT_TRUE(write(3, 2));
  EXPECT_EQ(content(), (std::vector<int>{2, 2, 3, 3, 4, 4}));
  EXPECT_FALSE(ring.write(std::span(storage).first(3))) << "half a record";
  EXPECT_EQ(ring.read(std::span(out).first(5)), 0u);
  ring.reset();
  EXPECT_EQ(content(), std::vector<int>());
}
}  // namespace
