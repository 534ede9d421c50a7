// needs: images/gpufw
// Power states of the GPU, which the host leaves to the firmware.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

#include "host/gpu/machine.h"

namespace {
struct GpuPower : testing::Test {
  GpuPower() { machine.enable_power_control(); }

  void run(soc::Time duration) {
    const host::GpuStamp stamp = queue.submit({.duration = duration});
    ASSERT_TRUE(machine.wait_for(stamp));
  }
  bool is_off() const { return !machine.power_controller.state(); }

  // Returns the statistics of one kind that the firmware has sent since the last call of statistics.clear().
  template <typename Record = GpuStatisticRecord>
  std::vector<Record> statistics(GpuStatistic kind) {
    machine.driver.read_new_reports();
    std::vector<Record> found;
    for (const GpuStatisticRecord& record : machine.driver.statistics)
      if (record.kind == kind) found.push_back(std::bit_cast<Record>(record));
    return found;
  }

  host::GpuMachine machine;
  host::Session& session = machine.session;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
};

TEST_F(GpuPower, IsOnWhileThereIsWork) {
  session.boot();
  EXPECT_TRUE(is_off());
  for (u32 i = 0; i < 3; ++i) {
    run(soc::kMillisecond);
    EXPECT_FALSE(is_off());
    EXPECT_TRUE(session.run_until([&] { return is_off(); }));
  }
}

TEST_F(GpuPower, IsOffWhileAcceptedWorkWaits) {
  const host::GpuStamp never{machine.pool.add<u32>(), 1, kNoGpuChannel};
  session.boot();
  queue.submit({.duration = soc::kMillisecond, .after = {never}});
  session.run_for(soc::kMillisecond);
  EXPECT_FALSE(is_off());
  EXPECT_TRUE(session.run_until([&] { return is_off(); }));
}

// When the GPU has run for the allowed part of a control period, its work is paused until the next period.
TEST_F(GpuPower, IsOffPartOfTheTimeIfItsUseIsCapped) {
  machine.state_area.at<GpuStateArea>().absolute_cap = 40;
  machine.driver.power->off_requested = 1;  // a request that crashed firmware has left; must be ignored
  session.boot();
  run(100 * soc::kMillisecond);
  soc::Time on = 0, first = 0, last = 0, since = 0;
  for (const auto& [at, state] : machine.power_controller.changes) {
    EXPECT_LE(state, 1u);
    if (state) since = at;
    if (!first) first = at;
    if (!state) {
      on += at - since;
      last = at;
    }
  }
  EXPECT_NEAR(static_cast<double>(on) / static_cast<double>(last - first), 0.4, 0.05);
}

TEST_F(GpuPower, FastPowerLimiterNeedsNoParametersOfTheNormalOne) {
  GpuPowerRecord& record = *machine.driver.power.record;
  record.power_limiter = {};
  record.has_fast_limiter = 1;
  record.fast_limiter = {.upper_bound = 100, .highest_level = 600};
  session.boot();
  run(20 * soc::kMillisecond);
}

// The GPU's use is capped, so the firmware switches it off when a control period begins. The work ends just then.
TEST_F(GpuPower, CompletesWorkThatEndsWhileTheGpuIsBeingSwitchedOff) {
  machine.state_area.at<GpuStateArea>().absolute_cap = 50;
  session.boot();
  const auto time_to_next_period = [&] {
    return machine.driver.power->end * soc::kMicrosecond / 24 - session.chip.core.now();
  };
  for (soc::Time moment = 0; moment < 20 * soc::kMicrosecond; moment += 500) {
    do {
      run(100 * soc::kMicrosecond);
    } while (time_to_next_period() < soc::kMillisecond || time_to_next_period() > 4 * soc::kMillisecond);
    run(time_to_next_period() - 5 * soc::kMicrosecond + moment);
    ASSERT_TRUE(session.run_until([&] { return queue.is_empty(); }, 50 * soc::kMillisecond)) << moment;
  }
}

// The counter has a value from long use, compared to which a single period's energy is tiny.
TEST_F(GpuPower, EnergyCounterDoesNotLoseSmallAmountsToRounding) {
  constexpr u64 kJoules = 1'000'000, kBefore = 20'000 * kJoules;
  GpuPowerRecord& record = *machine.driver.power.record;
  record.energy = kBefore;
  record.total_energy = kBefore / kJoules;
  for (u32 state = 1; state <= 6; ++state) record.power_of_state[state] = 0.1f;  // in watts
  session.boot();
  run(300 * soc::kMillisecond);
  EXPECT_GT(record.energy, kBefore + kJoules / 50);
  EXPECT_FLOAT_EQ(record.total_energy, static_cast<float>(record.energy) / kJoules);
}

// The GPU was off until its first power-up, so the time before must not count for its first performance state.
TEST_F(GpuPower, CountsEnergyFromTheFirstPowerUp) {
  constexpr u64 kTicksPerSecond = 24'000'000, kMicrojoules = 100'000;
  GpuPowerRecord& record = *machine.driver.power.record;
  for (u32 state = 1; state <= 6; ++state) record.power_of_state[state] = 1;  // in watts
  machine.configuration->time_offset = 100 * kTicksPerSecond;
  session.boot();
  run(50 * soc::kMillisecond);
  EXPECT_GT(record.energy, 0u);
  EXPECT_LT(record.energy, kMicrojoules);
}

// In each turn, there is compute work for a quarter of the time, then pixel work for a quarter.
TEST_F(GpuPower, StatisticsShowTheShareOfTimeWithWork) {
  constexpr soc::Time kQuarter = 2 * soc::kMillisecond;
  host::GpuQueue& drawing = machine.driver.add_queue(kPixel);
  machine.configuration->usage_period = 40;
  session.boot();
  for (u32 turn = 0; turn < 15; ++turn) {
    run(kQuarter);
    ASSERT_TRUE(machine.wait_for(drawing.submit({.duration = kQuarter})));
    session.run_for(2 * kQuarter);
  }
  const auto usages = statistics<GpuUsageStatistic>(kStatisticUsage);
  ASSERT_FALSE(usages.empty());
  const u32 expected[] = {0, 25, 25, 50};  // in percent
  for (u32 i = 0; i < 4; ++i) EXPECT_NEAR(usages.back().busy[i], expected[i], 6) << "i = " << i;
}

// After the recovery, the firmware switches the GPU on again, and off when it has found no work for some time.
TEST_F(GpuPower, IsNotReportedAsBusyAfterTheHostDiscardedTheWork) {
  machine.configuration->usage_period = 1;
  machine.state_area.at<GpuStateArea>().idle_passes = 5;
  session.boot();
  queue.submit({.duration = soc::kSecond});
  session.run_for(10 * soc::kMillisecond);
  machine.recoveries.request();
  ASSERT_TRUE(session.run_until([&] { return machine.recoveries.count == 1; }));
  machine.driver.read_new_reports();
  machine.driver.statistics.clear();
  session.run_for(10 * soc::kMillisecond);
  const auto usages = statistics<GpuUsageStatistic>(kStatisticUsage);
  ASSERT_GE(usages.size(), 2u);  // the first period began before the recovery
  EXPECT_EQ(usages[1].busy[kCompute], 0u);
  EXPECT_EQ(usages[1].busy[3], 0u);
}

TEST_F(GpuPower, PerformanceStateRisesWithTheLoad) {
  session.boot();
  run(200 * soc::kMillisecond);
  EXPECT_EQ(machine.power_controller.state(), 6u);
  for (u32 i = 0; i < 100; ++i) {
    run(soc::kMillisecond);
    session.run_for(4 * soc::kMillisecond);
  }
  u32 slowest = 6;
  for (u32 i = 0; i < 10; ++i) {
    run(soc::kMillisecond);
    slowest = std::min(slowest, machine.power_controller.state());
  }
  EXPECT_EQ(slowest, 1u);
}

TEST_F(GpuPower, FollowsTheLoadEvenIfTheHostSetsTheTimeBack) {
  constexpr u64 kTicksPerSecond = 24'000'000;
  machine.configuration->time_offset = 10 * kTicksPerSecond;
  session.boot();
  run(soc::kMillisecond);
  ASSERT_TRUE(session.run_until([&] { return is_off(); }));
  machine.configuration->time_offset = 9 * kTicksPerSecond;
  run(40 * soc::kMillisecond);
  EXPECT_GT(machine.power_controller.state(), 1u);
}

TEST_F(GpuPower, StatisticsStayPlausibleIfTheHostSetsTheTimeBack) {
  constexpr u64 kTicksPerSecond = 24'000'000;
  machine.configuration->usage_period = 1;
  machine.configuration->time_offset = 10 * kTicksPerSecond;
  session.boot();
  run(soc::kMillisecond);
  ASSERT_TRUE(session.run_until([&] { return is_off(); }));
  machine.driver.read_new_reports();
  machine.driver.statistics.clear();
  machine.configuration->time_offset = 9 * kTicksPerSecond;
  run(10 * soc::kMillisecond);
  const auto starts = statistics(kStatisticPoweredOn);
  ASSERT_EQ(starts.size(), 1u);
  EXPECT_LT(starts[0].time, kTicksPerSecond);
  const auto usages = statistics<GpuUsageStatistic>(kStatisticUsage);
  ASSERT_FALSE(usages.empty());
  EXPECT_EQ(usages[0].busy[kVertex], 0u);
  EXPECT_GT(usages[0].busy[kCompute], 90u);
}

// The host may change its setting again just when the firmware reads the previous change.
TEST_F(GpuPower, UsesTheTargetLoadThatTheHostSetLast) {
  GpuStateArea& state = machine.state_area.at<GpuStateArea>();
  const GpuPowerRecord& record = *machine.driver.power.record;
  const auto set_target = [&](u32 load) {
    state.controller.target_load = load;
    state.controller_changed = 1;
  };
  session.boot();
  queue.submit({.duration = 100 * soc::kMillisecond});
  session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(record.load.target, record.default_load);
  const u64 start = record.start;
  while (record.start == start) session.run_for(soc::kMicrosecond);
  session.run_for(8 * soc::kMillisecond - 10 * soc::kMicrosecond);
  set_target(50);
  while (record.load.target != 50) session.chip.core.run_for(10);
  set_target(60);
  session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(record.load.target, 60u);
}

TEST_F(GpuPower, ShortestPowerControlPeriodDoesNotBlockWork) {
  machine.driver.power->period = 0;
  machine.configuration->progress_check_period = 1;
  session.boot();
  run(soc::kMillisecond);
}

// The coprocessor's core is only powered down if the host sleeps too.
TEST_F(GpuPower, IsOffWhileTheCoprocessorSleeps) {
  session.boot();
  for (const bool host_sleeps : {false, true, false}) {
    SCOPED_TRACE(host_sleeps);
    host::ManagementProtocol& management = session.management;
    const host::GpuStamp stamp = queue.submit({.duration = 10 * soc::kMillisecond});
    session.run_for(2 * soc::kMillisecond);
    EXPECT_FALSE(is_off());
    if (host_sleeps) management.set_host_power_state(KSQ_POWER_SLEEP);
    management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(session.run_until([&] { return management.power() == KSQ_POWER_SLEEP; }));
    EXPECT_TRUE(is_off());
    session.run_for(20 * soc::kMillisecond);
    EXPECT_EQ(machine.chip.core.is_off(), host_sleeps);
    EXPECT_FALSE(stamp.is_reached());
    if (host_sleeps) {
      machine.chip.start(chip::kRamAddress);
      management.set_host_power_state(KSQ_POWER_ON);
    } else {
      management.request_power(KSQ_POWER_ON);
    }
    EXPECT_TRUE(machine.wait_for(stamp));
  }
}

// The GPU is already off when the coprocessor is requested to sleep. Switching it off again would read registers
// without power and report its energy twice.
TEST_F(GpuPower, DoesNotPowerOffTheGpuTwiceBeforeTheCoprocessorSleeps) {
  machine.configuration->continues_control_period = 1;
  machine.driver.power->uses_energy_counters = 1;
  session.boot();
  run(soc::kMillisecond);
  ASSERT_TRUE(session.run_until([&] { return is_off(); }));
  session.management.request_power(KSQ_POWER_SLEEP);
  ASSERT_TRUE(session.run_until([&] { return session.management.power() == KSQ_POWER_SLEEP; }));
  machine.driver.read_new_reports();
  EXPECT_EQ(std::ranges::count(machine.driver.statistics, +kStatisticPoweredOff, &GpuStatisticRecord::kind),
            1);
}

// The GPU reports that vertex work needs more memory, although this work has already been stopped. So the firmware must
// not wait for more memory before it turns the GPU off.
TEST_F(GpuPower, TurnsOffDespiteALateOutOfMemoryInterrupt) {
  session.boot();
  queue.submit({.duration = 10 * soc::kMillisecond});
  session.run_for(2 * soc::kMillisecond);
  for (const u32 interrupt : {kVertexWorkOutOfMemory, kVertexWorkPaused}) {
    machine.gpu.raise(interrupt);
    session.run_for(100 * soc::kMicrosecond);
  }
  session.management.request_power(KSQ_POWER_SLEEP);
  EXPECT_TRUE(session.run_until([&] { return session.management.power() == KSQ_POWER_SLEEP; }));
  EXPECT_TRUE(is_off());
}

// When this interrupt arrives, the firmware must no longer access the GPU's registers.
TEST_F(GpuPower, IgnoresAnInterruptWhileTheGpuIsBeingSwitchedOff) {
  session.boot();
  run(soc::kMillisecond);
  while (machine.driver.power->state) machine.chip.core.run_for(100);
  ASSERT_FALSE(is_off());
  machine.gpu.raise(kVertexWorkOutOfMemory);
  run(soc::kMillisecond);
}

TEST_F(GpuPower, LetsTheIdleCoprocessorNap) {
  machine.driver.settings.event_classes = 1 << 2;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  session.boot();
  const auto naps = [&] {
    machine.driver.read_new_reports();
    return std::ranges::count_if(machine.driver.events, [](const GpuEventRecord& event) {
      return static_cast<GpuEvent>(event.code_and_context & 0xFF'FFFF) ==
                 GpuEvent::kCoprocessorPowerChanged &&
             !event.arguments[0] && event.arguments[1] == KSQ_POWER_NAP;
    });
  };
  EXPECT_TRUE(session.run_until([&] { return naps() > 0; })) << "nobody has ever needed it";
  run(20 * soc::kMillisecond);
  machine.driver.events.clear();
  session.run_for(soc::kMillisecond);
  EXPECT_EQ(naps(), 0);
  EXPECT_TRUE(session.run_until([&] { return naps() > 0; }));
  EXPECT_TRUE(is_off());
  run(soc::kMillisecond);
}

// If the idle timer expired while the GPU is being switched on, the coprocessor could nap although there is work.
TEST_F(GpuPower, IdleTimerIsCancelledBeforeTheGpuPowersOn) {
  machine.driver.settings.event_classes = 1 << 2;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  session.boot();
  run(soc::kMillisecond);
  ASSERT_TRUE(session.run_until([&] { return is_off(); }));
  machine.driver.read_new_reports();
  machine.driver.events.clear();
  run(soc::kMillisecond);
  machine.driver.read_new_reports();
  const auto place_of = [&](GpuEvent event) {
    return std::ranges::find_if(machine.driver.events, [=](const GpuEventRecord& record) {
      return static_cast<GpuEvent>(record.code_and_context & 0xFF'FFFF) == event;
    });
  };
  ASSERT_NE(place_of(GpuEvent::kIdleTimerEnded), machine.driver.events.end());
  EXPECT_LT(place_of(GpuEvent::kIdleTimerEnded), place_of(GpuEvent::kPerformanceStateChanged));
}

TEST_F(GpuPower, LogsThatThePowerControllerIsSlow) {
  machine.power_controller.latency = 3500 * soc::kMicrosecond;
  session.boot();
  run(soc::kMillisecond);
  machine.driver.read_new_reports();
  const std::vector<std::string>& log = machine.driver.log;
  ASSERT_GE(log.size(), 2u);
  EXPECT_TRUE(
      log[log.size() - 2].starts_with("ERROR: PIO poll from kpqPollKlompRegIgnoreRecovery timeout after "
                                      "1001us [type:0 reg:0x1000 expected:0x1"))
      << log[log.size() - 2];
  EXPECT_TRUE(log.back().starts_with("PIO poll from kpqPollKlompRegIgnoreRecovery finally succeeded after 3"))
      << log.back();
  EXPECT_TRUE(log.back().ends_with("value:0x1 max:1000us]")) << log.back();
}

TEST_F(GpuPower, StopsTheFirmwareOnPowerTimeoutsIfTheHostRequestsIt) {
  machine.power_controller.latency = 3 * soc::kMillisecond;
  machine.configuration->polls_are_fatal = 1;
  session.boot();
  queue.submit({.duration = soc::kMillisecond});
  EXPECT_TRUE(session.run_until_stopped(soc::kSecond));
  EXPECT_TRUE(session.crash_logs.logs.at(0).message.starts_with("PIO poll from kpqPollKlompReg"));
}
}  // namespace
