#include "neural/protocol/ring.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <vector>

namespace {
// Both sides send and receive at random moments.
TEST(Ring, DeliversRequestsAndAnswersInOrder) {
  std::mt19937 random(1);
  for (const u32 direction : {kRequestsFromHost, kRequestsFromFirmware}) {
    std::vector<ChannelEntry> entries(8);
    Ring host(entries, direction, Ring::kHost), firmware(entries, direction, Ring::kFirmware);
    Ring &asks = direction == kRequestsFromHost ? host : firmware,
         &answers = direction == kRequestsFromHost ? firmware : host;
    EXPECT_FALSE(answers.send({}));
    u64 asked = 0, heard = 0, answered = 0, known = 0;
    for (int i = 0; i < 10'000; ++i) {
      switch (random() % 4) {
        case 0:
          EXPECT_EQ(asks.send({asked * 4, asked, ~asked}), asked - known < entries.size());
          asked += asked - known < entries.size();
          break;
        case 1:
          if (const auto question = answers.receive()) {
            EXPECT_EQ(question->address, 4 * heard);
            EXPECT_EQ(question->argument, ~heard++);
          } else {
            EXPECT_EQ(heard, asked);
          }
          break;
        case 2:
          EXPECT_EQ(answers.send({8, answered, 0}), answered < heard);
          answered += answered < heard;
          break;
        case 3:
          if (const auto answer = asks.receive())
            EXPECT_EQ(answer->length, known++);
          else
            EXPECT_EQ(known, answered);
      }
    }
    EXPECT_GT(known, 1000u);
  }
}

TEST(Ring, ReusesEntriesOnlyAfterTheHostHasReturnedThem) {
  std::vector<ChannelEntry> entries(3);
  Ring firmware(entries, kNotificationsFromFirmware, Ring::kFirmware),
      host(entries, kNotificationsFromFirmware, Ring::kHost);
  for (u64 i = 0; i < 3; ++i) EXPECT_TRUE(firmware.send({16, i, 0}));
  EXPECT_EQ(entries[0].address, 18u);
  EXPECT_FALSE(firmware.send({}));
  EXPECT_EQ(host.receive()->length, 0u);
  EXPECT_FALSE(firmware.send({}));
  EXPECT_TRUE(host.send({}));
  EXPECT_TRUE(firmware.send({32, 3, 0}));
  EXPECT_FALSE(firmware.send({}));
  EXPECT_EQ(firmware.next_index_to_send(), 1);
  EXPECT_EQ(firmware.next_index_to_receive(), -1);
  for (u64 i = 1; i < 4; ++i) EXPECT_EQ(host.receive()->length, i);
  EXPECT_FALSE(host.receive());
}
}  // namespace
