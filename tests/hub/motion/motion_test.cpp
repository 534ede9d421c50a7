// needs: images/hubfw
// Commands to the motion service, and its reports.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/hub/motion_log.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"

namespace {
using soc::kMillisecond;

struct Booted : host::HubMachine {
  Booted() : HubMachine("hubfw") {
    session.boot();
    driver.start();
  }
};

struct MotionService : testing::Test {
  IoStatus send_command(const auto& command) {
    const IoStatus status = motion.command(kMotionCommandCode, bytes_of(command)).status;
    machine.session.run_for(kMillisecond);
    return status;
  }
  template <typename Report>
  std::vector<Report> reports(u8 code) const {
    std::vector<Report> found;
    for (const auto& report : motion.reports)
      if (std::to_integer<u8>(report.data.at(0)) == code) found.push_back(Reader(report.data).read<Report>());
    return found;
  }

  Booted machine;
  host::HubService& motion = machine.driver.service("qvra");
};

TEST_F(MotionService, RejectsAndLogsInvalidCommands) {
  const struct {
    const char* what;
    IoStatus expected;
    std::vector<u8> bytes;
  } cases[] = {
      {"none", IoStatus::unsupported, {}},        {"too short", IoStatus::unsupported, {1, 0, 0, 0}},
      {"unknown", IoStatus::unsupported, {7}},    {"beyond the table", IoStatus::unsupported, {200}},
      {"a ping", IoStatus::ok, {1, 42, 3, 4, 5}},
  };
  EXPECT_EQ(send_command(Configuration{.log_level = 1}), IoStatus::ok);
  machine.session.run_for(10 * kMillisecond);  // time to switch the sensors on
  motion.reports.clear();
  for (const auto& [what, expected, bytes] : cases)
    EXPECT_EQ(motion.command(kMotionCommandCode, std::as_bytes(std::span(bytes))).status, expected) << what;
  machine.session.run_for(kMillisecond);
  EXPECT_EQ(reports<PingReport>(1).at(0).value, 0x0504032Au);

  std::vector<std::string> lines = host::MotionLogReader(machine.session.image).read(motion.reports);
  const std::string arrival = "QVRHMXService::processCommand(32, ..., 5, ..., *";
  EXPECT_TRUE(std::ranges::any_of(lines, [&](const std::string& line) {
    return line.starts_with(arrival) && line.ends_with("[04032a01 00000005]");
  })) << testing::PrintToString(lines);
  std::erase_if(lines, [](const std::string& line) { return line.starts_with("QVRHMXService::process"); });
  const std::string bad = "Received bad command. inBufferSize=";
  EXPECT_EQ(lines, (std::vector<std::string>{bad + "0", bad + "4", bad + "1", bad + "1", "Ping 84149034"}));
}

TEST_F(MotionService, RepeatsItsStateForARestartedHost) {
  EXPECT_EQ(send_command(UserProfile{.reserved1 = 7, .height = 1.75f}), IoStatus::ok);
  EXPECT_EQ(send_command(Configuration{.threshold = 1, .sends_state = 1}), IoStatus::ok);
  EXPECT_EQ(reports<ShortReport>(ShortReport::kBadConfiguration).size(), 1u);
  EXPECT_TRUE(reports<VersionReport>(27).empty());

  EXPECT_EQ(send_command(Configuration{.sends_state = 1}), IoStatus::ok);
  EXPECT_STREQ(reports<VersionReport>(27).at(0).version, "hubfw");
  EXPECT_EQ(reports<UserProfileReport>(21).at(0).first, 7);
  EXPECT_TRUE(reports<StepReport>(4).empty());  // no steps so far
}

TEST_F(MotionService, StoresTheChargerStateSetByTheHost) {
  constexpr u32 kConnected = 212, kCharging = 213, kPath = 214, kUnknown = 217;
  EXPECT_EQ(motion.set(kConnected, u32{5}), IoStatus::ok);
  EXPECT_EQ(motion.set(kCharging, u32{9}), IoStatus::ok);
  EXPECT_EQ(motion.set(kCharging, u8{9}), IoStatus::bad_argument);
  EXPECT_EQ(motion.set(kPath, std::array<u8, 17>{}), IoStatus::ok);
  EXPECT_EQ(motion.set(kUnknown, u32{1}), IoStatus::unsupported);
  EXPECT_EQ(motion.get(kConnected).data, (host::HubMessageData{std::byte{1}}));
  EXPECT_EQ(Reader(motion.get(kCharging).data).read<u32>(), 9u);
}
}  // namespace
