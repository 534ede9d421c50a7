#include <gtest/gtest.h>

#include "host/session.h"

namespace {
TEST(LargePages, CanMapTheHostsBuffers) {
  soc::Chip chip;
  host::Session session("tests/services/large_pages", chip);
  session.boot();
  ASSERT_TRUE(session.run_until([&] { return session.syslog.has_line("line 39"); }));
  EXPECT_TRUE(session.io_reports.channel("KQThExTt"));
  session.kdebug.start();
  session.run_for(10 * soc::kMillisecond);
  session.kdebug.request_new_events();
  ASSERT_TRUE(session.run_until([&] { return session.kdebug.events.size() > 5; }));
}
}  // namespace
