#include "common/link/smd_ring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <random>
#include <vector>

namespace {
constexpr std::size_t kSize = 1152;
using Memory = std::array<std::byte, kSize>;

// One side of the ring. It only sees its own cache, which differs from the memory until the ring maintains it.
class TestRing final : public SmdRing {
 public:
  explicit TestRing(Memory& memory) : memory_(memory) {}
  void begin(bool initialize) { SmdRing::begin(cache_, initialize); }

  int rings = 0;  // number of notifications

 private:
  void acquire(u32 at, u32 size) override { std::copy_n(&memory_[at], size, &cache_[at]); }
  void release(u32 at, u32 size) override { std::copy_n(&cache_[at], size, &memory_[at]); }
  void notify_reader() override { ++rings; }

  Memory& memory_;
  alignas(kCacheLineSize) Memory cache_{};
};

struct SmdRingTest : testing::Test {
  SmdRingTest() {
    writer.begin(true);
    reader.begin(false);
  }
  bool write(std::span<const std::byte> message) { return writer.write(std::array{message}); }

  Memory memory{};
  TestRing writer{memory}, reader{memory};
  std::array<std::byte, 1024> to;
  std::mt19937 random{7};
};

TEST_F(SmdRingTest, KeepsMessagesInOrder) {
  std::deque<std::vector<std::byte>> written;
  for (int i = 0; i < 5000; ++i) {
    std::vector<std::byte> message(1 + random() % 200);
    for (std::byte& byte : message) byte = std::byte(random());
    if (write(message)) written.push_back(message);
    if (random() % 2) continue;
    const SmdRing::Frame frame = reader.read(to);
    ASSERT_EQ(frame.state, written.empty() ? SmdRing::Frame::none : SmdRing::Frame::complete);
    if (written.empty()) continue;
    EXPECT_EQ((frame.message.size() + 8) % SmdRing::kCacheLineSize, 0u);
    EXPECT_TRUE(std::ranges::equal(frame.message.first(written[0].size()), written[0]));
    written.pop_front();
  }
}

TEST_F(SmdRingTest, NotifiesThePeerOnlyIfTheRingWasEmpty) {
  const std::byte message[5]{};
  EXPECT_TRUE(write(message) && write(message));
  EXPECT_EQ(writer.rings, 1);
  while (reader.read(to).state == SmdRing::Frame::complete) {
  }
  EXPECT_TRUE(write(message));
  EXPECT_EQ(writer.rings, 2);
}

TEST_F(SmdRingTest, SurvivesAnyMemoryContent) {
  for (int i = 0; i < 20'000; ++i) {
    if (random() % 50 == 0) writer.begin(true);
    const std::byte message[100]{};
    (void)write(message);
    if (random() % 2) (void)reader.read(to);
    const std::size_t place =
        (random() % 2 ? 64 * (random() % 4) : random() % memory.size()) & ~std::size_t{3};
    const u32 value = random() % 2 ? static_cast<u32>(random() % 2000) : static_cast<u32>(random());
    if (random() % 4 == 0) std::memcpy(&memory[place], &value, sizeof value);
  }
}
}  // namespace
