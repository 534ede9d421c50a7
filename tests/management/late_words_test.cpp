// needs: images/minimal
#include <gtest/gtest.h>

#include "host/session.h"
#include "kernel/protocol/system_endpoints.h"

namespace {
// The host sends a message when its endpoint is already stopped. The image handles the message before it starts the
// endpoint again, and does not answer.
TEST(MessageToAStoppedEndpoint, DoesNotBlockTheRestartOfItsEndpoint) {
  constexpr struct {
    u32 endpoint;
    u64 word;
  } cases[] = {{KSQ_EP_REPORT, u64{kIoReportRefresh} << 54}, {KSQ_EP_KDEBUG, u64{kKdebugQuery} << 48}};
  for (const auto& [endpoint, word] : cases) {
    SCOPED_TRACE(endpoint);
    soc::Chip chip;
    host::Session session("minimal", chip);
    session.boot();
    host::ManagementProtocol& management = session.management;
    for (const u32 state : {KSQ_POWER_QUIESCED, KSQ_POWER_ON}) {
      management.request_power(state);
      session.mailbox[endpoint].send(word);
      ASSERT_TRUE(session.run_until([&] { return management.power() == state; })) << state;
      session.mailbox[endpoint].send(word);
      session.run_for(soc::kMillisecond);
    }
    EXPECT_TRUE(session.refresh_reports());
  }
}

// The host restarts the coprocessor before the image has read the last message.
TEST(MessageToAStoppedEndpoint, DoesNotReachARestartedImage) {
  soc::Chip chip;
  host::Session session("minimal", chip);
  session.boot();
  for (const auto say :
       {+[](host::ManagementProtocol& management) { management.request_power(KSQ_POWER_SLEEP); },
        +[](host::ManagementProtocol& management) { management.set_host_power_state(KSQ_POWER_SLEEP); },
        +[](host::ManagementProtocol& management) { management.echo(1); }}) {
    say(session.management);
    session.start();
    ASSERT_TRUE(session.run_until(session.is_up));
    session.run_for(soc::kMillisecond);
    EXPECT_TRUE(session.is_up());
    EXPECT_FALSE(session.management.last_echo());
  }
}

// Unlike a restarted image, an image that wakes from sleep receives the messages that the host has sent in the
// meantime, or sends while the image wakes.
TEST(MessageToAStoppedEndpoint, ReachesAnImageThatWakesFromSleep) {
  constexpr soc::Time kWakeUpTime = 5 * soc::kMicrosecond, kStep = 15;
  soc::Chip chip;
  host::Session session("minimal", chip);
  session.boot();
  host::ManagementProtocol& management = session.management;
  management.switches_on = false;
  u32 state = KSQ_POWER_ON;
  for (soc::Time delay = 0; delay < kWakeUpTime; delay += kStep) {
    SCOPED_TRACE(delay);
    management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
    chip.start(chip::kRamAddress);
    session.run_for(delay);
    state = state == KSQ_POWER_ON ? KSQ_POWER_SLEEP : KSQ_POWER_ON;
    management.set_host_power_state(state);
    ASSERT_TRUE(session.run_until([&] { return management.host_power_state() == state; }));
    EXPECT_EQ(management.power(), KSQ_POWER_ON);
  }
}

// The host's driver for the log or for the reports ends during the power-up, before it has answered the image's request
// for memory. The new driver must get the request, too.
TEST(RequestForMemory, IsRepeatedForARestartedDriver) {
  for (const u32 endpoint : {KSQ_EP_SYSLOG, KSQ_EP_REPORT}) {
    SCOPED_TRACE(endpoint);
    soc::Chip chip;
    host::Session session("minimal", chip);
    session.mailbox[endpoint].on_message([](u64) {});
    session.start();
    session.run_for(soc::kMillisecond);
    session.management.stop(endpoint);
    session.run_for(soc::kMillisecond);
    EXPECT_FALSE(session.is_up());
    std::optional<host::Syslog> log;
    std::optional<host::IoReports> reports;
    if (endpoint == KSQ_EP_SYSLOG)
      log.emplace(session.mailbox[endpoint], chip.core, session.memory);
    else
      reports.emplace(session.mailbox[endpoint], session.memory);
    session.management.start(endpoint);
    ASSERT_TRUE(session.run_until(session.is_up));
    if (log) {
      EXPECT_TRUE(session.run_until([&] { return !log->lines.empty(); }));
    } else {
      reports->refresh();
      EXPECT_TRUE(session.run_until([&] { return reports->refresh_count() != 0; }));
      EXPECT_FALSE(reports->channels().empty());
    }
  }
}
}  // namespace
