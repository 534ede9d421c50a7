#include "tests/management/senders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/session.h"

namespace {
// Some senders time out just when there is room again. That must not block the others.
TEST(Senders, SendAllWordsWithoutLoss) {
  soc::Chip chip({.mailbox_depth = 8});
  host::Session session("tests/management/senders", chip);
  session.boot();
  std::mt19937 random(1);
  u32 sent[kSenders]{};
  for (u32 round = 0; round < 100; ++round) {
    session.mailbox.enable_reading(false);
    session.run_for(random() % (1500 * soc::kMicrosecond));
    session.mailbox.enable_reading(true);
    session.run_for(300 * soc::kMicrosecond);
    const auto before = std::to_array(sent);
    while (const auto word = session.mailbox[32].receive()) {
      const SenderWord message{*word};
      ASSERT_EQ(message.number, sent[message.sender]++) << "sender " << message.sender;
    }
    for (u32 sender = 0; sender < kPatientSenders; ++sender)
      ASSERT_GT(sent[sender], before[sender]) << "sender " << sender << ", round " << round;
  }
}

// After a deep sleep, no endpoint is started before the image has greeted the host again.
TEST(Senders, WaitForTheBootHandshakeAfterDeepSleep) {
  soc::Chip chip({.mailbox_depth = 8});
  host::Session session("tests/management/senders", chip);
  session.boot();
  std::mt19937 random(1);
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE})
    for (u32 round = 0; round < 12; ++round) {
      session.mailbox.enable_reading(false);
      session.run_for(500 * soc::kMicrosecond + random() % (200 * soc::kMicrosecond));
      session.management.request_power(state);
      session.run_for(random() % (20 * soc::kMicrosecond));
      session.mailbox.enable_reading(true);
      ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
      session.run_for(soc::kMillisecond);
      auto& transcript = session.mailbox.transcript;
      transcript.clear();
      chip.start(chip::kRamAddress);
      ASSERT_TRUE(session.run_until(session.is_up));
      const auto is_map = [](const host::MailboxTransfer& word) {
        return word.from_host && word.word >> 52 == 8;
      };
      const auto greeted = std::ranges::find_if(transcript, is_map);
      ASSERT_NE(greeted, transcript.end());
      for (auto word = transcript.begin(); word != greeted; ++word)
        EXPECT_EQ(word->endpoint, 0u) << "round " << round;
    }
}
}  // namespace
