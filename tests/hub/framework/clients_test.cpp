// needs: images/hubfw
// Uses all sensors at once, with clients that keep changing their requests.
#include <gtest/gtest.h>

#include <random>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/motion/core/commands.h"
#include "hub/sensors/properties.h"

namespace {
using Choices = std::vector<std::string>;

struct Booted : host::HubMachine {
  explicit Booted(const soc::HubBoardOptions& options) : HubMachine("hubfw", {}, options) { session.boot(); }
};

class SensorClients : public testing::TestWithParam<Choices> {};

TEST_P(SensorClients, GetEachSampleOnceAndInOrder) {
  constexpr u32 kChanges = 150;
  constexpr const char* kSensors[] = {"accel", "gyro", "compass", "pressure", "sip-temp", "bcm-temp"};
  constexpr u32 kIntervals[] = {0, 5'000, 10'000, 20'000, 40'000, 133'333, 1'000'000};
  soc::HubBoardOptions options;
  for (const std::string& choice : GetParam()) options.select_option(choice);
  Booted machine(options);
  std::mt19937 random{1};
  std::map<std::string, u64> last;
  for (u32 i = 0; i < kChanges; ++i) {
    host::HubService& sensor = machine.driver.service(kSensors[random() % std::size(kSensors)]);
    const auto set = [&](u32 key, u32 value) {
      EXPECT_EQ(sensor.set(key, value), IoStatus::ok) << sensor.name << ' ' << key << ' ' << value;
    };
    for (const u32 is_suspended : {1, 0})
      if (i % 4 == 0) set(kSuspended, is_suspended);
    set(kLatency, random() % 3 ? 0 : random() % 300'000);
    set(kReportInterval, kIntervals[random() % std::size(kIntervals)]);
    machine.session.run_for(random() % 100 * soc::kMillisecond);
    for (const char* const name : kSensors)
      for (const host::HubReport& report : std::exchange(machine.driver.service(name).reports, {}))
        EXPECT_GT(report.time, std::exchange(last[name], report.time)) << name << ", change " << i;
  }
  EXPECT_EQ(last.size(), std::size(kSensors));
}
INSTANTIATE_TEST_SUITE_P(Chips, SensorClients,
                         testing::Values(Choices{"hscdtd602a", "bap482"},
                                         Choices{"tld3170", "early-bap482"}));

// The maximum number of host processes read the accelerometer, and falls must still be detected.
TEST(HostProcesses, CannotBlockTheFirmwaresOwnUseOfASensor) {
  constexpr u32 kOpen = 25, kSetByName = 16, kMaxProcesses = 16, kIntervalForFalls = 1250;
  Booted machine({});
  host::HubService& accelerometer = machine.driver.service("accel");
  for (u64 id = 1; id <= kMaxProcesses; ++id) {
    struct [[gnu::packed]] {
      u64 id;
      u32 transport = 1, records = 10, record_size = 34, unused[2]{};
    } const ring{id};
    struct [[gnu::packed]] {
      u64 id;
      u32 length = 14;
      char name[14] = {'r', 'e', 'p', 'o', 'r', 't', 'I', 'n', 't', 'e', 'r', 'v', 'a', 'l'};
      u32 interval = 10'000;
    } const wish{id};
    EXPECT_EQ(accelerometer.command(kOpen, bytes_of(ring)).status, IoStatus::ok);
    EXPECT_EQ(accelerometer.command(kSetByName, bytes_of(wish)).status, IoStatus::ok);
  }
  const Configuration falls{.fall_statistics = 3, .detects_falls = 1};
  EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(falls)).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  bool is_found = false;
  for (u32 i = 0;; ++i) {
    const auto client = accelerometer.command(kListClients, bytes_of(i));
    if (client.status != IoStatus::ok) break;
    is_found |= Reader(client.data).read<SensorClientInfo>().interval == kIntervalForFalls;
  }
  EXPECT_TRUE(is_found);
}
}  // namespace
