#include "neural/engine/reports/pending_message_queue.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <string>

namespace {
struct Head {
  u32 length, number;
};

TEST(PendingMessageQueue, ReturnsMessagesCompletelyAndInOrder) {
  constexpr u32 kSize = 200;
  PendingMessageQueue waiting(kSize);
  std::deque<std::pair<u32, std::string>> expected;
  std::mt19937 random(1);
  u32 refused = 0, number = 0;
  for (u32 i = 0; i < 10'000; ++i) {
    if (random() % 2) {
      const std::string text(random() % 60, static_cast<char>('a' + i % 26));
      const bool fits = waiting.used() + sizeof(Head) + text.size() <= kSize;
      ASSERT_EQ(waiting.push(Head{static_cast<u32>(text.size()), ++number}, text.data()), fits);
      if (fits)
        expected.emplace_back(number, text);
      else
        ++refused;
    } else if (!waiting.is_empty()) {
      char text[60];
      const Head head = waiting.pop<Head>(text);
      ASSERT_EQ(head.number, expected.front().first);
      ASSERT_EQ(std::string(text, head.length), expected.front().second);
      expected.pop_front();
    }
    ASSERT_EQ(waiting.is_empty(), expected.empty());
  }
  EXPECT_GT(refused, 100u);
}
}  // namespace
