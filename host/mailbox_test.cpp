#include "host/mailbox.h"

#include <gtest/gtest.h>

#include "host/fake_coprocessor.h"

namespace {
TEST(Mailbox, QueuesWordsWhileTheCoprocessorsInboxIsFull) {
  host::FakeCoprocessor coprocessor(2);
  for (u64 word = 0; word < 5; ++word) coprocessor.mailbox[32].send(word);
  EXPECT_EQ(coprocessor.inbox.size(), 2u);
  EXPECT_EQ(coprocessor.received_words(32), (std::vector<u64>{0, 1, 2, 3, 4}));
  EXPECT_FALSE(coprocessor.inbox.has_overflowed());
}

TEST(Mailbox, PassesEachWordToItsEndpoint) {
  host::FakeCoprocessor coprocessor;
  auto& mailbox = coprocessor.mailbox;
  mailbox.enable_reading(false);
  coprocessor.send_word(32, 1);
  coprocessor.send_word(33, 2);
  EXPECT_EQ(coprocessor.outbox.size(), 2u);

  mailbox.enable_reading(true);
  coprocessor.core.run_for(2 * host::Mailbox::kLatency);
  EXPECT_EQ(mailbox[33].receive(), 2u) << "waiting words are read without a new one";
  coprocessor.send_word(32, 3);
  std::vector<u64> words;
  mailbox[32].on_message([&](u64 word) { words.push_back(word); });
  coprocessor.send_word(32, 4);
  EXPECT_EQ(words, (std::vector<u64>{1, 3, 4}));
  EXPECT_FALSE(mailbox[32].has_message());
  ASSERT_EQ(mailbox.transcript.size(), 4u);
  EXPECT_EQ(mailbox.transcript[1].endpoint, 33u);
  EXPECT_GT(mailbox.transcript[3].time, mailbox.transcript[2].time);
}
}  // namespace
