// The host's side of two links, one with the display's protocol and one with the always-on processor's. Tests that they
// work, also after sleeps and restarts of either side.
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "host/link_endpoint.h"

namespace {
using Payload = std::vector<std::byte>;

struct Links : testing::Test {
  struct Link {
    Link(host::Session& session, u32 number, const LinkConfig& config, const RingFormat& format = {})
        : end(session, number, config, format) {
      end.on_record = [this](const RingRecord& record) {
        ASSERT_FALSE(sent.empty());
        EXPECT_EQ(record.interface, sent.front().size());
        EXPECT_TRUE(std::ranges::equal(record.payload, sent.front()));
        sent.pop_front();
      };
    }
    host::LinkEndpoint end;
    std::deque<Payload> sent;  // sent but not yet returned
  };

  void SetUp() override {
    session.boot();
    display.end.begin();
    ASSERT_TRUE(session.run_until([&] { return are_started(); }));
  }
  bool are_started() const {
    return display.end.state() == LinkConversation::started && hub.end.state() == LinkConversation::started;
  }
  void send(u32 count) {
    for (u32 i = 0; i < count; ++i)
      for (Link* const link : {&display, &hub}) {
        Payload payload(1 + random() % 900);
        for (std::byte& byte : payload) byte = std::byte(random());
        const PayloadPart parts[] = {payload};
        link->sent.push_back(payload);
        ASSERT_TRUE(session.run_until(
            [&] { return link->end.send(parts, static_cast<u32>(payload.size())) == RingStatus::written; }));
      }
  }
  void expect_all_back() {
    EXPECT_TRUE(session.run_until([&] { return display.sent.empty() && hub.sent.empty(); }))
        << display.sent.size() << ' ' << hub.sent.size();
  }

  soc::Chip chip;
  host::Session session{"tests/links/echo", chip};
  Link display{session,
               32,
               {LinkHandshake::send_ready, LinkActivation::controlled_by_both_sides},
               {kHeaderEndsWithTag, {4, 4}, kDisplayTag}};
  Link hub{session, 33, {LinkHandshake::wait_for_ready, LinkActivation::controlled_by_client}};
  std::minstd_rand random;
};

TEST_F(Links, CarryRecordsInBothDirections) {
  for (int round = 0; round < 20; ++round) {
    for (Link* const link : {&display, &hub}) link->end.enable_reading(random() % 2);
    send(6);  // more than a ring can hold
    session.run_for(random() % soc::kMillisecond);
    for (Link* const link : {&display, &hub}) link->end.enable_reading(true);
    send(20);
    expect_all_back();
  }
}

// While the image sleeps, it misses the host's notifications about new records. The records remain in the ring, and the
// image must handle them after it has woken up.
TEST_F(Links, SurviveASleepOfTheImage) {
  for (const u32 state : {KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP,
                          KSQ_POWER_SLEEP}) {
    SCOPED_TRACE(state);
    send(2);
    session.management.request_power(state);
    ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
    send(2);
    session.run_for(soc::kMillisecond);
    chip.start(chip::kRamAddress);
    ASSERT_TRUE(session.run_until(session.is_up));
    expect_all_back();
  }
}

TEST_F(Links, SurviveASleepOfTheHost) {
  session.management.set_host_power_state(KSQ_POWER_SLEEP_UNREACHABLE);
  for (Link* const link : {&display, &hub}) link->end.enable_reading(false);
  send(4);
  session.run_for(10 * soc::kMillisecond);
  session.management.set_host_power_state(KSQ_POWER_ON);
  for (Link* const link : {&display, &hub}) link->end.enable_reading(true);
  send(4);
  expect_all_back();
}

TEST_F(Links, CanBeStoppedRestartedAndShutDown) {
  for (int round = 0; round < 3; ++round) {
    for (Link* const link : {&display, &hub}) EXPECT_FALSE(link->end.stop());
    ASSERT_TRUE(session.run_until([&] {
      return display.end.state() == LinkConversation::stopped && hub.end.state() == LinkConversation::stopped;
    }));
    for (Link* const link : {&display, &hub}) link->end.start();
    ASSERT_TRUE(session.run_until([&] { return are_started(); }));
    send(3);
    expect_all_back();
    display.end.shut_down();
    ASSERT_TRUE(session.run_until([&] { return display.end.activity() == LinkActivity::shut_down; }));
    display.end.begin();
    ASSERT_TRUE(session.run_until([&] { return are_started(); }));
    send(1);
    expect_all_back();
  }
}
}  // namespace
