// needs: images/hubfw
// All sensors at once, whose clients change their minds all the time.
#include <gtest/gtest.h>

#include <random>

#include "host/hub/machine.h"
#include "hub/sensors/properties.h"

namespace {
using Choices = std::vector<std::string>;

struct Booted : host::HubMachine {
  explicit Booted(const soc::HubBoardOptions& options) : HubMachine("hubfw", {}, options) { session.boot(); }
};

class Clients : public testing::TestWithParam<Choices> {};

TEST_P(Clients, GetEachSampleOnceAndInOrder) {
  constexpr u32 kReportInterval = 0, kChanges = 150;
  constexpr const char* kSensors[] = {"accel", "gyro", "compass", "pressure", "sip-temp", "bcm-temp"};
  constexpr u32 kIntervals[] = {0, 5'000, 10'000, 20'000, 40'000, 133'333, 1'000'000};
  soc::HubBoardOptions options;
  for (const std::string& choice : GetParam()) options.choose(choice);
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
INSTANTIATE_TEST_SUITE_P(Chips, Clients,
                         testing::Values(Choices{"hscdtd602a", "bap482"},
                                         Choices{"tld3170", "early-bap482"}));
}  // namespace
