// The interface of a sensor to the host, and how much processor time a sensor needs.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/text.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {

struct Booted : host::HubMachine {
  Booted() : HubMachine("tests/hub/sensors/sensors") { session.boot(); }
};

struct Sensors : testing::Test {
  u32 get(u32 key) { return Reader(accelerometer.get(key).data).read<u32>(); }
  std::vector<host::HubReport> run_for(soc::Time duration) {
    accelerometer.reports.clear();
    session.run_for(duration);
    return std::move(accelerometer.reports);
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& accelerometer = machine.driver.service("accel");
};

TEST_F(Sensors, ReturnTheirVendorModelAndSamplingRates) {
  EXPECT_EQ(host::text_of(accelerometer.get(kVendor).data), "Tests");
  EXPECT_EQ(host::text_of(accelerometer.get(kModel).data), "Played");
  std::vector<u32> rates;
  const auto answer = accelerometer.get(kSupportedRates).data;
  for (Reader reader(answer); reader.remaining();) rates.push_back(reader.read<u32>());
  EXPECT_EQ(rates, (std::vector<u32>{50, 100, 200, 400, 800}));
}

// No sample may be lost, duplicated or out of order while the clients change their requests.
TEST_F(Sensors, DeliverEachSampleOnceWhileRequestsChange) {
  EXPECT_EQ(accelerometer.set(kIntervalCapped, u32{0}), IoStatus::ok);
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
  session.run_for(100 * soc::kMillisecond);
  for (const u32 latency : {100'000, 0, 320'000, 50'000}) {
    EXPECT_EQ(accelerometer.set(kLatency, latency), IoStatus::ok);
    session.run_for(soc::kSecond);
    const auto reports = run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(reports.size()), 100, 32) << latency;
    for (u64 i = 1; i < reports.size(); ++i) {
      EXPECT_EQ(reports[i].time - reports[i - 1].time, 10'000u);
      EXPECT_EQ(static_cast<u16>(reports[i].sequence - reports[i - 1].sequence), 1);
      EXPECT_EQ(Reader(reports[i].data).read<HMX_motion_sample>().z, 1 << 16);
    }
  }
}

TEST_F(Sensors, AcceptTheLargestPossibleReportDelay) {
  EXPECT_EQ(accelerometer.set(kLatency, u32{0xFFFF'FFFF}), IoStatus::ok);
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
  session.run_for(soc::kSecond);
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{0}), IoStatus::ok);
}

TEST_F(Sensors, ReportHowLongTheyWereOn) {
  const auto time_on = [this]() -> u64 {
    EXPECT_TRUE(session.refresh_reports());
    for (const auto& channel : session.io_reports.channels()) {
      if (channel.group != "BEV Sensors") continue;
      EXPECT_EQ(channel.elements.at(1).name, "ON");
      return channel.elements.at(1).value;
    }
    return ADD_FAILURE() << "no such report", 0;
  };
  for (const bool on : {true, false}) {
    EXPECT_EQ(accelerometer.set(kSuspended, u32{!on}), IoStatus::ok);
    const u64 before = time_on();
    session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(time_on() - before), on ? 1'000'000 : 0, 100);
  }
}

// Even without a request of the host, another service requests ten samples per second. If `has_filter` is set, the
// sensor always measures at 800 Hz, the rate of its filter.
TEST_F(Sensors, UseLittleProcessorTime) {
  struct {
    u32 has_filter, interval, latency;
    double percent;  // of the core's time
  } const cases[] = {{0, 0, 0, 0.012}, {0, 10'000, 0, 0.07}, {0, 10'000, 500'000, 0.028},
                     {1, 0, 0, 0.06},  {1, 10'000, 0, 0.11}, {1, 10'000, 500'000, 0.075}};
  for (const auto& [has_filter, interval, latency, percent] : cases) {
    EXPECT_EQ(accelerometer.set(kIntervalCapped, has_filter), IoStatus::ok);
    EXPECT_EQ(accelerometer.set(kLatency, latency), IoStatus::ok);
    EXPECT_EQ(accelerometer.set(kReportInterval, interval), IoStatus::ok);
    session.run_for(soc::kSecond);
    const soc::Time busy = machine.chip.core.busy();
    session.run_for(10 * soc::kSecond);
    EXPECT_LT(static_cast<double>(machine.chip.core.busy() - busy) / (10 * soc::kSecond) * 100, percent)
        << has_filter << ' ' << interval << ' ' << latency;
  }
}
}  // namespace
