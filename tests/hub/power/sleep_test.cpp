// needs: images/hubfw
// Which reports are lost, kept or sent while the host sleeps, and which reports wake the host.
#include "tests/hub/power/sleep.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "common/link/link_word.h"
#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/framework/services/reports.h"
#include "hub/sensors/properties.h"

namespace {
struct Booted : host::HubMachine {
  Booted(std::string_view image, u32 history) : HubMachine(image) {
    session.image.patches().set('aclH', history);
    session.boot();
  }
};

constexpr u32 kKeepNow = kKeepForHost | kWriteNow, kUrgent = kWakeHost | kKeepForHost;
enum Fate { lost, waits, wakes, comes_at_once };
struct Case {
  const char* service;
  u32 flags;
  Fate fate;
};

struct Sleep : testing::Test {
  explicit Sleep(std::string_view image = "tests/hub/power/sleep", u32 history = 65536)
      : machine(image, history) {}

  void fall_asleep() {
    machine.driver.stop();
    session.run_for(soc::kMillisecond);
    session.mailbox.transcript.clear();
  }
  void wake_up() {
    machine.driver.start();
    session.run_for(soc::kMillisecond);
  }
  u64 wake_ups() const {  // number of times that services have woken the host
    return static_cast<u64>(
        std::ranges::count_if(session.mailbox.transcript, [](const host::MailboxTransfer& traffic) {
          return !traffic.from_host && traffic.endpoint >= 32 &&
                 LinkWord{traffic.word}.command == kLinkNotifyClient;
        }));
  }

  // For each case, checks what happens to reports that are published with the case's flags while the host sleeps.
  void expect_fates(std::initializer_list<Case> cases) {
    constexpr u32 kReports = 20;
    for (const auto& [name, flags, fate] : cases) {
      SCOPED_TRACE(testing::Message() << name << " with flags " << flags);
      host::HubService& service = machine.driver.service(name);
      EXPECT_EQ(service.command(kPublish, bytes_of(Publication{kReports, flags})).status, IoStatus::ok);
      fall_asleep();
      service.reports.clear();
      session.run_for(soc::kSecond);
      EXPECT_EQ(wake_ups(), fate == wakes ? 1 : fate == comes_at_once ? kReports : 0);
      EXPECT_EQ(service.reports.size(), fate == comes_at_once ? kReports : 0);
      wake_up();
      ASSERT_EQ(service.reports.size(), fate == lost ? 0 : kReports);
      for (u32 i = 0; i < service.reports.size(); ++i) {
        EXPECT_EQ(Reader(service.reports[i].data).read<u32>(), i);
        EXPECT_EQ(service.reports[i].has_woken_host(), fate == wakes);
      }
    }
  }

  Booted machine;
  host::Session& session = machine.session;
};

struct SleepWithoutReportStorage : Sleep {
  SleepWithoutReportStorage() : Sleep("tests/hub/power/sleep", 0) {}
};

TEST_F(Sleep, ReportsAreDeliveredOrDiscardedAccordingToTheirFlags) {
  expect_fates({
      {"pressure", 0, lost},
      {"pressure", kWakeHost, lost},
      {"pressure", kKeepForHost, lost},
      {"pressure", kWriteNow, comes_at_once},
      {"pressure", kKeepNow, comes_at_once},
      {"als", 0, lost},
      {"als", kWakeHost, wakes},
      {"als", kKeepForHost, lost},
      {"als", kWriteNow, comes_at_once},
      {"als", kUrgent, wakes},
      {"accel", 0, lost},
      {"accel", kWakeHost, wakes},
      {"accel", kKeepForHost, waits},
      {"accel", kWriteNow, comes_at_once},
      {"accel", kKeepNow, waits},
      {"accel", kUrgent, wakes},
  });
}

// The accelerometer's endpoint can keep reports for a sleeping host in a history ring. The loader decides whether there
// is such a ring.
TEST_F(SleepWithoutReportStorage, DiscardsReportsMeantToWaitForTheHost) {
  expect_fates({
      {"accel", 0, lost},
      {"accel", kWakeHost, wakes},
      {"accel", kKeepForHost, lost},
      {"accel", kKeepNow, comes_at_once},
      {"accel", kUrgent, wakes},
  });
}

// The thermometer's endpoint would wake the host only if more than 100 percent of its history ring were used, so it
// never does.
TEST_F(Sleep, FullTemperatureHistoryDoesNotWakeTheHost) {
  constexpr u32 kReports = 400, kRoom = 380;
  host::HubService& thermometer = machine.driver.service("sip-temp");
  EXPECT_EQ(thermometer.command(kPublish, bytes_of(Publication{kReports, kKeepNow})).status, IoStatus::ok);
  fall_asleep();
  session.run_for(5 * soc::kSecond);
  EXPECT_EQ(wake_ups(), 0);
  wake_up();
  EXPECT_EQ(thermometer.reports.size(), kRoom);
}

// The reports of both services wait in the same buffer.
TEST_F(Sleep, DoesNotMixUpStoredReportsOfDifferentServices) {
  host::HubService &light = machine.driver.service("als"), &accelerometer = machine.driver.service("accel");
  light.command(kPublish, bytes_of(Publication{50, kWakeHost}));
  accelerometer.command(kPublish, bytes_of(Publication{400, kKeepForHost}));
  fall_asleep();
  for (host::HubService* const service : {&light, &accelerometer}) service->reports.clear();
  session.run_for(5 * soc::kSecond);
  wake_up();
  EXPECT_EQ(light.reports.size(), 50u);
  EXPECT_EQ(accelerometer.reports.size(), 400u);
  for (u32 i = 0; i < accelerometer.reports.size(); ++i)
    EXPECT_EQ(Reader(accelerometer.reports[i].data).read<u32>(), i);
}

// The reports that wait for the host and those that wake it are in different rings.
TEST_F(Sleep, HostReceivesReportsInTheOrderOfTheirTimes) {
  constexpr u32 kReports = 5;
  host::HubService& service = machine.driver.service("accel");
  EXPECT_EQ(service.command(kPublish, bytes_of(Publication{kReports, kKeepForHost})).status, IoStatus::ok);
  fall_asleep();
  service.reports.clear();
  session.run_for(100 * soc::kMillisecond);
  service.send(kPublish, bytes_of(Publication{kReports, kUrgent}));
  session.run_for(100 * soc::kMillisecond);
  wake_up();
  EXPECT_EQ(service.reports.size(), 2 * kReports);
  EXPECT_TRUE(std::ranges::is_sorted(service.reports, {}, &host::HubReport::time));
}

// The host starts to read at about the time of the second report.
TEST_F(Sleep, LosesNoReportWhileTheHostWakes) {
  constexpr u32 kReports = 3, kStarts = 150;
  constexpr soc::Time kInterval = 10 * soc::kMillisecond, kStep = 2 * soc::kMicrosecond;
  host::HubService& service = machine.driver.service("accel");
  for (const u32 flags : {kWakeHost | 0, kWakeHost | kKeepForHost})
    for (u32 i = 0; i < kStarts; ++i) {
      wake_up();
      EXPECT_EQ(service.command(kPublish, bytes_of(Publication{kReports, flags})).status, IoStatus::ok);
      machine.driver.stop();
      service.reports.clear();
      session.run_for(2 * kInterval - kStarts / 2 * kStep + i * kStep);
      machine.driver.start();
      session.run_for(2 * kInterval);
      ASSERT_EQ(service.reports.size(), kReports) << i;
    }
}

// Services that regularly access the DRAM are called together, so that it is powered as seldom as possible. This
// continues while the host sleeps.
TEST_F(Sleep, ServicesCanAccessDramRegularlyWhileTheHostSleeps) {
  const auto use_dram = [&](const char* name, u32 on) {
    return Reader(machine.driver.service(name).command(kUseDram, bytes_of(on)).data).read<u32>();
  };
  for (const char* const name : {"als", "accel"}) EXPECT_EQ(use_dram(name, 1), 0u);
  fall_asleep();
  session.run_for(3 * soc::kSecond);
  wake_up();
  EXPECT_EQ(use_dram("als", 0), 3u) << "after half a second, then every second";
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(use_dram("als", 0), 3u);
  EXPECT_EQ(use_dram("accel", 0), 5u);
}

struct HostSleep : Sleep {
  HostSleep() : Sleep("hubfw", 0) {}
};

// All sensors are active while the host sleeps.
TEST_F(HostSleep, ActiveSensorsDoNotWakeTheHost) {
  for (const char* const name : {"accel", "gyro", "compass", "pressure", "sip-temp", "bcm-temp"})
    if (machine.driver.has_service(name))
      (void)machine.driver.service(name).set(kReportInterval, u32{100'000});
  session.run_for(soc::kSecond);
  fall_asleep();
  session.management.set_host_power_state(KSQ_POWER_SLEEP);
  session.run_for(soc::kMillisecond);
  session.mailbox.transcript.clear();
  session.run_for(100 * soc::kSecond);
  for (const host::MailboxTransfer& traffic : session.mailbox.transcript)
    ADD_FAILURE() << host::to_text(traffic, session.protocols);
  session.management.set_host_power_state(KSQ_POWER_ON);
  wake_up();
  machine.driver.service("accel").reports.clear();
  session.run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(machine.driver.service("accel").reports.size()), 10, 1);
}

// With a long latency, the host is notified only once for many samples.
TEST_F(HostSleep, BeginsAfterAllWaitingSamplesAreDelivered) {
  constexpr u64 kMaxBatchTime = 100'000;
  host::HubService& accelerometer = machine.driver.service("accel");
  for (const auto& [key, value] : {std::pair(u32{kLatency}, 1'000'000u), {kReportInterval, 20'000u}})
    EXPECT_EQ(accelerometer.set(key, value), IoStatus::ok);
  session.run_for(1'500 * soc::kMillisecond);
  fall_asleep();
  ASSERT_FALSE(accelerometer.reports.empty());
  EXPECT_GT(accelerometer.reports.back().time, machine.chip.now() / soc::kMicrosecond - kMaxBatchTime);
}

TEST_F(HostSleep, EndsAfterTheTimeRequestedByTheHost) {
  constexpr u32 kWakeHostAfterDelay = 33, kSeconds = 10;
  host::HubService& application = machine.driver.service("HMXApp");
  EXPECT_EQ(application.command(kWakeHostAfterDelay, bytes_of(kSeconds)).status, IoStatus::ok);
  fall_asleep();
  session.run_for((kSeconds - 1) * soc::kSecond);
  EXPECT_EQ(wake_ups(), 0u);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(wake_ups(), 1u);
  wake_up();
  ASSERT_EQ(application.reports.size(), 1u);
  EXPECT_TRUE(application.reports[0].has_woken_host());
}

// Publishes more reports than fit into the ring.
TEST_F(HostSleep, KeepsUrgentReportsUntilTheHostReads) {
  constexpr u32 kWakeHostAfterDelay = 33, kReports = 170, kOneSecond = 1;
  host::HubService& application = machine.driver.service("HMXApp");
  fall_asleep();
  for (u32 i = 0; i < kReports; ++i) {
    application.send(kWakeHostAfterDelay, bytes_of(kOneSecond));
    session.run_for(1010 * soc::kMillisecond);
  }
  machine.driver.start();
  session.run_for(100 * soc::kMillisecond);
  ASSERT_EQ(application.reports.size(), kReports);
  EXPECT_TRUE(std::ranges::is_sorted(application.reports, {}, &host::HubReport::time));
}
}  // namespace
