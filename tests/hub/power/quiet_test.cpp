// needs: images/hubfw
// The host stops endpoints while reports are sent. The image must keep running, and continue when the host starts them
// again.
#include <gtest/gtest.h>

#include "host/hub/machine.h"

namespace {
struct StoppedEndpoints : testing::Test {
  StoppedEndpoints() {
    constexpr u32 kInterval = 0;  // number of the property; its value is in microseconds
    machine.session.boot();
    EXPECT_EQ(machine.driver.service("accel").set(kInterval, u32{10'000}), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
  }
  void expect_reports() {
    auto& reports = machine.driver.service("accel").reports;
    machine.session.run_for(100 * soc::kMillisecond);  // until earlier reports have arrived
    reports.clear();
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_NEAR(static_cast<double>(reports.size()), 10, 1);
  }

  host::HubMachine machine;
  host::ManagementProtocol& management = machine.session.management;
};

TEST_F(StoppedEndpoints, ReportsContinueAfterTheQuiescedPowerState) {
  for (const u32 state : {KSQ_POWER_QUIESCED, KSQ_POWER_ON}) {
    management.request_power(state);
    ASSERT_TRUE(machine.session.run_until([&] { return management.power() == state; }));
    machine.session.run_for(soc::kSecond);
  }
  expect_reports();
}

TEST_F(StoppedEndpoints, ReportsContinueAfterAllEndpointsWereStopped) {
  for (const auto run : {&host::ManagementProtocol::stop, &host::ManagementProtocol::start}) {
    for (const u32 endpoint : management.endpoints())
      if (endpoint >= 32) (management.*run)(endpoint);
    machine.session.run_for(soc::kSecond);
  }
  expect_reports();
}
}  // namespace
