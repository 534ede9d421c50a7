#include "hub/motion/core/log.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <span>
#include <vector>

namespace {
struct Drained {
  static bool is_log_enabled() { return true; }
  void publish(const MotionLogChunk& chunk) {
    for (u32 i = 0; i < chunk.count; ++i) words.push_back(chunk.words[i]);
    has_lost |= chunk.flags & MotionLogChunk::kHasLostRecords;
  }

  std::vector<u32> words;
  bool has_lost = false;
};

Drained read_records() {
  Drained drained;
  QVR_log_drain(drained);
  return drained;
}

// Returns the first argument of each record, the newest record first. Records that only fill the end of the ring have
// no arguments.
std::vector<u32> numbers(const Drained& drained) {
  std::vector<u32> numbers;
  for (std::span<const u32> left = drained.words; !left.empty();) {
    const u32 count = left.back() >> MotionLogChunk::kTextAddressBitCount;
    EXPECT_LT(count, left.size()) << "the first one is not whole";
    if (count >= left.size()) break;
    if (count) numbers.push_back(left[left.size() - 1 - count]);
    left = left.first(left.size() - 1 - count);
  }
  return numbers;
}

// The records have different sizes, so that they reach the end of the ring at all offsets.
TEST(MotionLog, DropsOnlyTheOldestRecordsAndReportsTheLoss) {
  std::mt19937 random{1};
  u32 next = 0;
  for (int round = 0; round < 500; ++round) {
    const u32 first = next, count = random() % 300;
    for (u32 i = 0; i < count; ++i, ++next) {
      if (random() % 2) {
        QVR_LOG("%u", next);
      } else {
        QVR_LOG("%u %llu %f", next, u64{next}, 1.0f);
      }
      QVR_LOG_DETAIL("nobody asks for this: %u", next);
    }
    const Drained drained = read_records();
    const std::vector<u32> found = numbers(drained);
    for (u32 i = 0; i < found.size(); ++i) ASSERT_EQ(found[i], next - 1 - i) << round;
    if (!drained.has_lost) {
      ASSERT_EQ(found.size(), next - first) << round;
    }
    ASSERT_GE(found.size(), std::min(count, 90u)) << round;
  }
}
}  // namespace
