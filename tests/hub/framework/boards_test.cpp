// needs: images/hubfw
// The image must start with any set of sensors on the board, and the installed sensors must work.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/hub/machine.h"

namespace {
constexpr const char* kSensors[] = {"accel", "gyro", "compass", "pressure", "als", "sip-temp", "bcm-temp"};
using Names = std::vector<std::string>;

Names sensors_of(host::HubMachine& machine) {
  machine.session.boot();
  Names found;
  for (const char* const name : kSensors)
    if (machine.driver.has_service(name)) found.emplace_back(name);
  return found;
}

struct Board {
  Names choices, missing;
};
void PrintTo(const Board& board, std::ostream* out) {
  for (const std::string& choice : board.choices) *out << choice << ' ';
}

class Boards : public testing::TestWithParam<Board> {};

TEST_P(Boards, ProvideTheirInstalledSensors) {
  const auto& [choices, missing] = GetParam();
  soc::HubBoardOptions options;
  for (const std::string& choice : choices) options.select_option(choice);
  host::HubMachine machine("hubfw", {}, options);
  const Names found = sensors_of(machine);
  for (const std::string name : kSensors)
    EXPECT_NE(std::ranges::count(found, name), std::ranges::count(missing, name)) << name;
}
INSTANTIATE_TEST_SUITE_P(Chips, Boards,
                         testing::Values(Board{{}, {}}, Board{{"bmi286", "tld3170", "early-bap482"}, {}},
                                         Board{{"bmi284tc", "no-compass"}, {"compass"}},
                                         Board{{"bmi262", "no-barometer"}, {"pressure"}},
                                         Board{{"bmi282", "no-light-sensor", "no-adc"}, {"als"}},
                                         Board{{"no-imu", "no-compass", "no-barometer", "no-light-sensor",
                                                "no-adc"},
                                               {"accel", "gyro", "compass", "pressure", "als"}}));

// The compass has no power and does not answer, the light sensor answers at the barometer's address, and the radio's
// temperature sensor blocks its bus.
TEST(BrokenBoard, ProvidesOnlyItsWorkingSensors) {
  host::HubMachine machine;
  soc::Environment& chips = machine.board.environment;
  chips.compass.answers = false;
  machine.board.buses[0].connect(0x76, chips.light);
  chips.radio_temperature.clock_stretch = soc::kSecond;
  const Names found = sensors_of(machine);
  for (const std::string name : {"compass", "pressure", "bcm-temp"})
    EXPECT_EQ(std::ranges::count(found, name), 0) << name;
  for (const std::string name : {"accel", "gyro", "als", "sip-temp"})
    EXPECT_EQ(std::ranges::count(found, name), 1) << name;
}

// The compass blocks the bus that it shares with the barometer. The compass misses the command that starts a
// measurement, so the image has to restart it.
TEST(BrokenBoard, ContinuesAfterASensorBlockedItsBus) {
  host::HubMachine machine;
  machine.session.boot();
  const auto count = [&](const char* name) {
    host::HubService& sensor = machine.driver.service(name);
    sensor.reports.clear();
    machine.session.run_for(soc::kSecond);
    return sensor.reports.size();
  };
  const auto request = [&](const char* name, u32 interval) {
    EXPECT_EQ(machine.driver.service(name).set(0, interval), IoStatus::ok);
  };
  for (const char* const name : {"accel", "compass", "pressure"}) request(name, 100'000);
  machine.session.run_for(soc::kSecond);

  soc::Time& held = machine.board.environment.compass.clock_stretch;
  held = soc::kSecond;
  EXPECT_LT(count("compass"), 3u);
  EXPECT_GE(count("accel"), 9u);
  held = 0;
  EXPECT_GE(count("pressure"), 7u);
  for (const u32 interval : {0, 100'000}) request("compass", interval);
  EXPECT_GE(count("compass"), 9u);
}
}  // namespace
