#include <gtest/gtest.h>

#include "host/session.h"

namespace {
TEST(PeerCoprocessor, ReceivesAnswersWithoutABootHandshake) {
  for (const bool retention : {true, false}) {
    SCOPED_TRACE(retention);
    soc::Chip chip({.retention = retention});
    host::Session session("tests/management/peers", chip);
    host::Mailbox controller(chip.core, chip.link(2).peer);
    session.start();
    for (u64 word = 0; word < 10; word += 2) {
      session.mailbox[32].send(word);
      EXPECT_EQ(session.next(32), word + 1);
      controller[34].send(word);
      ASSERT_TRUE(session.run_until([&] { return controller[34].has_message(); }));
      EXPECT_EQ(controller[34].receive(), word + 1);
      session.run_for(soc::kMillisecond);  // meanwhile the image idles
    }
    const auto* const log = session.request_crash_log();
    ASSERT_TRUE(log);
    EXPECT_EQ(log->routes.size(), 2u);
  }
}
}  // namespace
