// needs: images/hubfw
// The packed log of the always-on image, as its host reads it.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/hub/machine.h"

namespace {
struct PackedLog : testing::Test {
  PackedLog() { session.boot(); }

  host::HubMachine machine;
  host::Session& session = machine.session;
  host::PackedLog& log = machine.log;
};

TEST_F(PackedLog, ArrivesWithItsTexts) {
  EXPECT_FALSE(log.has_line("BEV IS READY")) << "the start is kept quiet";
  EXPECT_TRUE(session.run_until([&] { return log.has_line("===( BEV IS READY )==="); }, 31 * soc::kSecond));
  EXPECT_TRUE(log.has_line("BEV os log persistence resumed"));
  EXPECT_TRUE(std::ranges::is_sorted(log.lines, {}, &host::PackedLine::time));
  (void)machine.driver.service("HMXApp").set(71, u32{12345});
  log.fetch();
  session.run_for(soc::kMillisecond);
  EXPECT_TRUE(log.has_line("AssertMacros:   error: e00002c"));
}
}  // namespace
