// needs: images/dispfw
// The platform expert of the display, which publishes data about the board and the panel.
#include <gtest/gtest.h>

#include "display/expert/commands.h"
#include "host/display/machine.h"

namespace {
using host::to_display_bytes;

struct Display : host::DisplayMachine {
  explicit Display(u32 role = 1) {
    session.image.patches().set('role', role);
    session.boot();
    sessions(34).connect();
  }
  const host::DisplaySession& expert() { return sessions(34)["pyxexpert-service"]; }
};

TEST(DisplayExpert, PublishesTheDisplaysIndexAndPort) {
  Display display(0x1100'0002);
  EXPECT_EQ(display.expert().property("PYXIndex").number, 2u);
  EXPECT_EQ(display.expert().property("PYXPort").number, 1u);
  EXPECT_EQ(display.expert().property("PYXRole").number, 0x1100'0002u);
}

TEST(DisplayExpert, LogsBootStages) {
  Display display;
  EXPECT_EQ(display.expert().command(kExpertPing, to_display_bytes("hello")).data.size(), 5u);
  EXPECT_EQ(display.expert().command(kExpertBootStage, to_display_bytes("12")).status,
            IoStatus::bad_argument);
  constexpr u32 kStage = 2;
  EXPECT_EQ(display.expert().command(kExpertBootStage, bytes_of(kStage)).status, IoStatus::ok);
  EXPECT_TRUE(
      display.session.run_until([&] { return display.session.syslog.has_line("transition 0 -> 2"); }));
}

TEST(DisplayExpert, SplitsThePanelsFactoryDataIntoProperties) {
  Display display;
  std::string record(66, 0);
  record[3] = 2;
  record.replace(12, 4, "volt");
  EXPECT_EQ(display.expert().set("display-eeprom-compensation", to_display_bytes(record)), IoStatus::ok);
  EXPECT_EQ(display.expert().property("vbatt-current").text, "volt");
  EXPECT_TRUE(
      display.session.run_until([&] { return display.session.syslog.has_line("GXV: dcvrr-d loading!"); }));
  EXPECT_FALSE(display.session.syslog.has_line("load failed!"));
}

TEST(DisplayExpert, LogsTheNameOfAChangedCalibration) {
  Display display;
  EXPECT_EQ(display.expert().set("tembrel-sf-red", to_display_bytes("data")), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until(
      [&] { return display.session.syslog.has_line("GXV: tembrel-sf-red loading!"); }));
}

// While the host is on, the idle coprocessor keeps its power. It powers down when the host sleeps.
TEST(DisplayExpert, SleepsAndWakesWithTheHost) {
  Display display;
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(display.chip.core.is_off());
  display.session.management.set_host_power_state(KSQ_POWER_SLEEP);
  EXPECT_TRUE(display.session.run_until(
      [&] { return display.session.management.host_power_state() == KSQ_POWER_SLEEP; }));
  display.session.run_for(10 * soc::kMillisecond);
  display.session.management.set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(display.session.run_until(display.session.is_up));
  EXPECT_EQ(display.expert().property("PYXIndex").number, 1u);
}

TEST(DisplayExpert, DoesNotIdleIfTheHostTakesAPowerHoldDuringTheStart) {
  host::DisplayMachine display;
  host::Session& session = display.session;
  session.mailbox.on_traffic = [&](const host::MailboxTransfer& transfer) {
    const bool is_greeting = transfer.endpoint == 0 && ManagementWord{transfer.word}.type == kHello;
    if (is_greeting && !transfer.from_host) session.management.hold_power();
  };
  session.boot();
  session.run_for(10 * soc::kMillisecond);
  ASSERT_TRUE(session.refresh_reports());
  EXPECT_EQ(session.io_reports.channel("KQDutyCl").value().elements.at(0).value, 100u);
}
}  // namespace
