#include "tests/management/senders.h"

#include <gtest/gtest.h>

#include <random>

#include "host/session.h"

namespace {
// Some give up at about the time when there is room again. That must not keep the others waiting.
TEST(Senders, AllGetTheirTurnAndNothingIsLost) {
  soc::Chip chip({.mailbox_depth = 8});
  host::Session session("tests/management/senders", chip);
  session.boot();
  std::mt19937 random(1);
  u32 sent[kSenders]{};
  for (u32 round = 0; round < 100; ++round) {
    session.mailbox.set_reading(false);
    session.run_for(random() % (1500 * soc::kMicrosecond));
    session.mailbox.set_reading(true);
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
}  // namespace
