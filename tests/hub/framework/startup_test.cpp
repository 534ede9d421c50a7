// needs: images/hubfw
// What the always-on image configures before its services start.
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "chip/hub.h"
#include "host/hub/machine.h"
#include "hub/sensors/properties.h"
#include "kernel/protocol/system_endpoints.h"

namespace {
struct HubStart : testing::Test {
  host::HubMachine machine;
  host::Session& session = machine.session;
  soc::Chip& chip = machine.chip;

  u64 sleeps() {
    session.run_for(soc::kSecond);
    EXPECT_TRUE(session.refresh_reports());
    return session.io_reports.channel("KQSlpCnt").value().elements.at(0).value;
  }
};

TEST_F(HubStart, WritesTheExpectedValuesIntoRegisters) {
  soc::RegisterStorage &control = chip.window("always-on control"), &gates = chip.window("power gates");
  const struct {
    soc::RegisterStorage& window;
    u32 offset, value;
  } registers[] = {
      {control, 0x0, 0xFFFF'FFFC},
      {control, 0x40C, 0xFF23'40FF},
      {control, 0x100, 0xFF00'0054},
      {control, 0x10C, 0xFF00'00A8},
      {control, 0x110, 0xFF00'0054},
      {control, 0x114, 0xFF00'0054},
      {control, 0x104, 0xFFFF'FFFF},
      {machine.board.sequencers[0], 0xC, 0x124'9F00},
      {machine.board.sequencers[1], 0xC, 0x124'9F00},
      {machine.board.sequencers[2], 0xC, 0x124'9F00},
      {machine.board.sequencers[3], 0xC, 0x124'9F00},
      {machine.board.sequencers[4], 0xC, 0x124'9F00},
      {machine.board.serial_interfaces[0], 0x50, 0xFFFF'FFFF},
      {machine.board.serial_interfaces[1], 0x50, 0xFFFF'FFFF},
      {machine.board.serial_interfaces[2], 0x50, 0xFFFF'FFFF},
      {gates, 0x8, 0xF3F0'0427},
      {gates, 0xC, 0x787F'F03F},
      {gates, 0x10, 0x1FBF'8000},
  };
  for (const auto& [window, offset, value] : registers) window.set(offset, 0xFFFF'FFFF);
  session.boot();
  session.run_for(soc::kMillisecond);
  for (const auto& [window, offset, value] : registers)
    EXPECT_EQ(window.get(offset), value) << std::hex << offset << ", to become " << value;
}

// The simulated sequencers start with either option, but real ones may only start with the right one.
TEST_F(HubStart, SelectsHowEachSensorTriggersItsSequencer) {
  constexpr u64 kMode = 0x10C, kChannelStride = 0x80, kTriggerOption = 1 << 3;
  session.boot();
  for (const char* const sensor : {"accel", "compass", "pressure"})
    EXPECT_EQ(machine.driver.service(sensor).set(kReportInterval, u32{100'000}), IoStatus::ok);
  session.run_for(10 * soc::kMillisecond);
  const struct {
    const char* sensor;
    u32 sequencer, channel;
    bool option;
  } channels[] = {
      {"accel", 0, 5, true}, {"compass", 3, 5, true}, {"pressure", 3, 1, false}, {"als", 3, 2, false}};
  for (const auto& [sensor, sequencer, channel, option] : channels) {
    const u64 mode = machine.board.sequencers[sequencer].get(kMode + kChannelStride * channel);
    EXPECT_EQ((mode & kTriggerOption) != 0, option) << sensor;
  }
}

TEST(HubPins, AreRoutedToTheBlocksThatUseThem) {
  soc::HubBoardOptions no_drivers;
  for (const char* const missing : {"no-imu", "no-barometer"}) no_drivers.select_option(missing);
  host::HubMachine machine("hubfw", {}, no_drivers);
  machine.session.boot();
  std::set<u32> passed_on;
  for (const u32 pin : {0x74, 0x4F, 0x7A, 0x75, 0x10}) {
    machine.board.pins.function(pin) = [&passed_on, pin](bool) { passed_on.insert(pin); };
    machine.board.pins.drive(pin, true);
  }
  EXPECT_EQ(passed_on, (std::set<u32>{0x4F, 0x74}));
}

TEST_F(HubStart, PowersTheBlocksItUses) {
  session.boot();
  const auto state = [this](u32 device) {
    return soc::PowerManager::PowerState{
        static_cast<u32>(chip.power_manager.get(chip::always_on_power_state(device)))};
  };
  for (const u32 on : {0x06, 0x0B, 0x0C, 0x0D, 0x31, 0x4A, 0x62, 0x63})
    EXPECT_EQ(state(on).actual, 0xFu) << on;
  for (const u32 off : {0x02, 0x03, 0x04, 0x05}) EXPECT_EQ(state(off).actual, 0u) << off;
}

TEST_F(HubStart, AddsItsSequencersToTheCrashLog) {
  session.boot();
  const host::CrashLog* const log = session.request_crash_log();
  ASSERT_TRUE(log);
  EXPECT_EQ(std::ranges::count(log->other_sections, u32{'Cscm'}, &host::CrashLog::Section::tag),
            chip::kSequencerCount);
}

TEST_F(HubStart, ForwardsCrashLogMessagesOfTheSensingCoprocessor) {
  host::Mailbox sensing(chip.core, chip.link(1).peer);
  host::Endpoint &at_host = session.mailbox[KSQ_EP_PEER_CRASHLOG], &at_peer = sensing[KSQ_EP_PEER_CRASHLOG];
  std::vector<u64> received;
  at_host.on_message([&](u64 word) { received.push_back(word); });
  session.management.starts = [](u32 endpoint) { return endpoint != KSQ_EP_PEER_CRASHLOG; };
  session.boot();
  for (u64 word = 1; word <= 20; ++word) {  // more than an endpoint can queue
    at_peer.send(word);
    session.run_for(soc::kMillisecond);
  }
  EXPECT_TRUE(received.empty());
  session.management.start(KSQ_EP_PEER_CRASHLOG);
  EXPECT_TRUE(session.run_until([&] { return !received.empty(); }, 3 * soc::kSecond));
  at_peer.send(21);
  EXPECT_TRUE(session.run_until([&] { return received.size() == 2; }, soc::kMillisecond));
  EXPECT_EQ(received, (std::vector<u64>{20, 21}));

  at_host.send(22);
  EXPECT_TRUE(session.run_until([&] { return at_peer.has_message(); }, soc::kMillisecond));
  EXPECT_EQ(at_peer.receive(), 22u);

  received.clear();
  const std::vector<u64> in_a_row{31, 32, 33, 34, 35, 36};
  for (const u64 word : in_a_row) at_peer.send(word), at_host.send(word);
  session.run_for(soc::kMillisecond);
  EXPECT_EQ(received, in_a_row);
  for (const u64 word : in_a_row) EXPECT_EQ(at_peer.receive(), word);
}

// The stack is mapped a second time, between two unmapped pages.
TEST_F(HubStart, RunsTheFrameworkOnAGuardedStack) {
  session.boot();
  const auto* const log = session.request_crash_log();
  ASSERT_TRUE(log);
  const u64 stack = session.variable("__ksq_init_stack", 1).address;
  const auto& map = log->memory_map;
  EXPECT_TRUE(
      std::ranges::any_of(map, [&](auto& at) { return at.physical_address == stack && at.length == 8192; }));
}

TEST_F(HubStart, SleepsBetweenItsTasksIfAllowed) {
  session.boot();
  EXPECT_GT(sleeps(), 0u);
}
TEST_F(HubStart, StaysAwakeIfTheHostRequestsIt) {
  session.image.patches().set('napE', 0);
  session.boot();
  EXPECT_EQ(sleeps(), 0u);
}

// The coprocessor is told to sleep while its main loop still has to respond to the monitor that detects blocked loops.
TEST_F(HubStart, SleepDoesNotCountAsABlockedMainLoop) {
  session.boot();
  for (u32 i = 0; i < 5; ++i) {
    session.run_for(250 * soc::kMillisecond);
    session.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
    session.run_for(soc::kSecond);
    chip.start(chip::kRamAddress);
    ASSERT_TRUE(session.run_until(session.is_up));
  }
}
}  // namespace
