#include "host/management.h"

#include <gtest/gtest.h>

#include "host/fake_coprocessor.h"

namespace {
using Words = std::vector<u64>;

struct Management : testing::Test {
  host::FakeCoprocessor coprocessor;
  host::ManagementProtocol management{coprocessor.mailbox[0]};
  Words send_word(u64 word) { return coprocessor.send_word(0, word); }
};

TEST_F(Management, StartsEndpointsAndPowersBothProcessorsOn) {
  EXPECT_EQ(send_word(0x0010'0000'000C'000C), Words{0x0020'0001'000C'000C});
  EXPECT_EQ(send_word(0x0080'0000'0000'001F), Words{0x0080'0000'0000'001F});
  EXPECT_EQ(send_word(0x0088'0001'0080'07FF), Words{0x0088'0001'0080'07FF});
  EXPECT_TRUE(management.endpoints().contains(55));
  EXPECT_EQ(management.endpoints().size(), 5u + 12u);
  EXPECT_EQ(send_word(0x0070'0000'0000'0020), Words{0x00B0'0000'0000'0020});
  EXPECT_FALSE(management.is_up());
  EXPECT_EQ(send_word(0x00B0'0000'0000'0020), Words{});
  EXPECT_TRUE(management.is_up());
}

// The coprocessor stops if it receives the same host state twice.
TEST_F(Management, AnnouncesEachHostStateOnce) {
  send_word(0x0070'0000'0000'0020);
  EXPECT_EQ(send_word(0x0070'0000'0000'0001), Words{});
  EXPECT_EQ(management.power(), KSQ_POWER_SLEEP_UNREACHABLE);
  EXPECT_EQ(send_word(0x0070'0000'0000'0020), Words{});
  management.set_host_power_state(KSQ_POWER_SLEEP);
  EXPECT_EQ(coprocessor.received_words(0), Words{0x00B0'0000'0000'0201});
  EXPECT_EQ(send_word(0x0070'0000'0000'0020), Words{0x00B0'0000'0000'0020});
}

TEST_F(Management, StartsOnlySelectedEndpoints) {
  management.starts = [](u32 endpoint) { return endpoint != 3 && endpoint != 33; };
  EXPECT_EQ(send_word(0x0080'0000'0000'001F), Words{0x0080'0000'0000'0017});
  EXPECT_EQ(send_word(0x0088'0001'0000'0003), Words{0x0088'0001'0000'0001});
}

TEST_F(Management, SendsNothingByItselfIfAutomaticAnswersAreOff) {
  management.accepts_version = management.answers_maps = management.switches_on = false;
  EXPECT_EQ(send_word(0x0010'0000'000C'000C), Words{});
  EXPECT_EQ(send_word(0x0080'0000'0000'001F), Words{});
  EXPECT_EQ(send_word(0x0070'0000'0000'0020), Words{});
  management.options = 0;
  management.send_supported_versions(12, 13);
  management.send_endpoint_map(0x1F, 0, true);
  management.start(55);
  management.stop(55);
  management.request_power(KSQ_POWER_DEEP_SLEEP_UNREACHABLE);
  management.hold_power();
  management.release_power();
  management.echo(0xABCD);
  EXPECT_EQ(
      coprocessor.received_words(0),
      (Words{0x0020'0000'000D'000C, 0x0088'0000'0000'001F, 0x0050'0037'0000'0002, 0x0050'0037'0000'0001,
             0x0060'0000'0000'0003, 0x00A0'0000'0000'0000, 0x00A0'0000'0000'0001, 0x0030'0000'0000'ABCD}));
  send_word(0x0040'0000'0000'ABCD);
  EXPECT_EQ(management.last_echo(), 0xABCDu);
}
}  // namespace
