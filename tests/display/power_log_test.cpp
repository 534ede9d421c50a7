// needs: images/dispfw
// The host receives an event for every brightness that the panel had, even for those from before the host connected.
#include <gtest/gtest.h>

#include "display/ambient_light/commands.h"
#include "host/display/machine.h"

namespace {
constexpr s32 fixed(double value) { return static_cast<s32>(value * 65536); }

struct Display : host::DisplayMachine {
  Display() {
    // With this argument, no panel is used, so the firmware shows no frames.
    session.image.patches().set('bArg', "gxv_vistub=1");
    session.boot();
    system.connect();
    sessions(42).connect();
  }

  void brighten(double seconds) {  // changes the brightness from 100 to 300 nits within this time
    const auto send_command = [this](u16 command, s32 value) {
      EXPECT_EQ(sessions(42)["ltqroot-service"].command(command, bytes_of(value)).status, IoStatus::ok);
    };
    send_command(LTQ::kLTQCommandSetCurrentNits, fixed(100));
    send_command(LTQ::kLTQCommandSetTargetNits, fixed(300));
    send_command(LTQ::kLTQCommandTransitionRamp, fixed(seconds));
    session.run_for(static_cast<soc::Time>((seconds + 0.1) * soc::kSecond));
  }

  std::vector<u64> events() {  // returns the brightness of each logged event, in 1/1000 nit
    std::vector<u64> nits;
    for (const auto& report : system["powerlog-service"].reports) {
      EXPECT_EQ(report.type, 0xC0);
      const auto event = host::read_property(report.data);
      EXPECT_EQ(event["logEvent"].text, "Display (Event Forward)");
      EXPECT_GT(event["iDAC"].number, 0u);
      nits.push_back(event["mNits"].number);
    }
    EXPECT_TRUE(std::ranges::is_sorted(nits));
    EXPECT_EQ(std::ranges::adjacent_find(nits), nits.end());
    return nits;
  }
};

TEST(PowerLog, RecordsEachBrightnessStepOfAGradualChange) {
  Display display;
  display.brighten(0.2);
  const auto nits = display.events();
  EXPECT_GT(nits.size(), 10u);
  EXPECT_EQ(nits.back(), 300'000u);
}

TEST(PowerLog, KeepsTheFirstEventsUntilTheHostConnects) {
  Display display;
  display.system.disconnect();
  display.brighten(0.2);
  display.system.connect();
  display.system["powerlog-service"];
  display.session.run_for(soc::kMillisecond);
  const auto nits = display.events();
  ASSERT_EQ(nits.size(), 4u);  // each event takes 124 bytes, and the buffer has 512 bytes
  EXPECT_LT(nits.back(), 200'000u);
}

// A host that sleeps must not be woken for each brightness.
TEST(PowerLog, SendsNothingWhileTheHostHasStoppedThePackets) {
  Display display;
  host::LinkEndpoint& link = display.system.link;
  EXPECT_TRUE(link.stop() ||
              display.session.run_until([&] { return link.state() == host::LinkEndpoint::stopped; }));
  u32 messages = 0;
  display.session.mailbox.on_traffic = [&](const host::MailboxTransfer& message) {
    messages += !message.from_host && message.endpoint == link.number;
  };
  display.brighten(0.2);
  display.session.mailbox.on_traffic = {};
  EXPECT_EQ(messages, 0u);
  link.start();
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(display.events().size(), 4u);
}

// While the host reads nothing, the ring is full. The service sends the remaining events when there is space again.
TEST(PowerLog, SendsAllEventsToAHostThatReadsSlowly) {
  Display display;
  display.system["powerlog-service"];
  display.system.link.enable_reading(false);
  display.brighten(2);
  EXPECT_TRUE(display.events().empty());
  const soc::Time busy = display.chip.core.busy();
  display.session.run_for(soc::kSecond);
  EXPECT_LT(display.chip.core.busy() - busy, soc::kSecond / 10);
  display.system.link.enable_reading(true);
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(display.events().size(), 88u);  // 84 were in the ring, and 4 in the service's buffer
}
}  // namespace
