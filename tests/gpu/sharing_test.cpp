// needs: images/gpufw
// Several contexts that compete for the GPU.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "host/gpu/machine.h"

namespace {
TEST(GpuSharing, ReportsWhenWorkRanAndForHowLong) {
  host::GpuMachine machine;
  machine.configuration->time_offset = 1'000'000;
  host::GpuQueue &less_urgent = machine.driver.add_queue(kCompute, 1),
                 &urgent = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp last = less_urgent.submit({.duration = soc::kMillisecond, .identifier = 1});
  machine.session.run_for(300 * soc::kMicrosecond);
  urgent.submit({.duration = 100 * soc::kMicrosecond, .identifier = 2});
  ASSERT_TRUE(machine.wait_for(last));

  const auto ticks = [&](soc::Time time) { return time * 24 / soc::kMicrosecond + 1'000'000; };
  const host::GpuWorkPeriod times = less_urgent.times_of(last);
  EXPECT_EQ(times.begin, ticks(machine.gpu.runs.front().begin));
  EXPECT_EQ(times.end, ticks(machine.gpu.runs.back().end));
  constexpr u64 kCycles = 1100 * 800, kUrgentCycles = 100 * 800;
  EXPECT_EQ(less_urgent.busy() + urgent.busy(), kCycles / soc::GpuJob::kCyclesPerBusyTimeUnit);
  EXPECT_NEAR(static_cast<double>(urgent.busy()),
              static_cast<double>(kUrgentCycles) / soc::GpuJob::kCyclesPerBusyTimeUnit, 1);
}

// Both pieces of work are paused when the coprocessor sleeps. The GPU then only contains the times of one of them.
TEST(GpuSharing, ReportsTheStartOfEachPausedPieceOfWork) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue &queue = machine.driver.add_queue(kPixel);
  machine.session.boot();
  host::GpuStamp stamps[2];
  for (u64 i = 0; i < 2; ++i) {
    stamps[i] = queue.submit({.duration = 10 * soc::kMillisecond, .identifier = i});
    machine.session.run_for(soc::kMillisecond);
  }
  host::ManagementProtocol &management = machine.session.management;
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON}) {
    management.request_power(state);
    ASSERT_TRUE(machine.session.run_until([&] { return management.power() == state; }));
  }
  ASSERT_TRUE(machine.wait_for(stamps[1]));
  for (u64 i = 0; i < 2; ++i) {
    const auto run = std::ranges::find(machine.gpu.runs, i, &soc::Gpu::WorkPeriod::identifier);
    EXPECT_NEAR(queue.times_of(stamps[i]).begin * soc::kMicrosecond / 24, run->begin, 2 * soc::kMicrosecond)
        << i;
  }
}

// The measured time must not depend on how often the firmware checks the running work.
TEST(GpuSharing, MeasuresTheRunTimeOfEachContext) {
  for (const u32 period : {9'000, 24'000, 35'000}) {
    host::GpuMachine machine;
    machine.enable_power_control();
    machine.configuration->progress_check_period = period;  // in ticks
    host::GpuQueue &queue = machine.driver.add_queue(kCompute, 1);
    machine.session.boot();
    ASSERT_TRUE(machine.wait_for(queue.submit({.duration = 50 * soc::kMillisecond})));
    EXPECT_NEAR(queue.context()->run_time, 50, 1) << period;
  }
}

// Without the release, the firmware would still count for how long the time slice has been idle.
TEST(GpuSharing, HostCanReuseTheMemoryOfAReleasedTimeSlice) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue &closed = machine.driver.add_queue(kCompute), &other = machine.driver.add_queue(kCompute);
  machine.session.boot();
  ASSERT_TRUE(machine.wait_for(closed.submit({.duration = soc::kMicrosecond})));
  ASSERT_TRUE(
      machine.session.run_until([&] { return closed.context()->channel == GpuChannelContext::kUnbound; }));
  GpuTimeSlice &memory = *closed.time_slice().record;
  machine.driver.control(
      GpuReleaseTimeSliceCommand{.kind = static_cast<u32>(GpuDeviceControl::kReleaseTimeSlice),
                                 .group = memory.group,
                                 .slot = memory.slot,
                                 .time_slice = closed.time_slice().address});
  ASSERT_TRUE(machine.session.run_until([&] { return memory.slot == GpuTimeSlice::kNone; }));
  std::memset(&memory, 0x5A, sizeof memory);
  const GpuTimeSlice reused = memory;
  ASSERT_TRUE(machine.wait_for(other.submit({.duration = 20 * soc::kMillisecond})));
  EXPECT_EQ(std::memcmp(&memory, &reused, sizeof memory), 0);
}

// Here, compute work of the lowest priority level hangs, so it does not stop when more urgent work needs the GPU. The
// firmware must abort it and notify the host.
TEST(GpuSharing, AbortsComputeWorkThatDoesNotStop) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->detects_hangs = 0;
  machine.state_area.at<GpuStateArea>().compute_passes = 3;
  host::GpuQueue &hanging = machine.driver.add_queue(kCompute, 3),
                 &urgent = machine.driver.add_queue(kCompute);
  machine.gpu.outcome = [](u64 identifier) {
    return identifier == 1 ? soc::Gpu::Outcome::kHung : soc::Gpu::Outcome::kCompleted;
  };
  machine.gpu.compute.can_be_ended = true;
  machine.session.boot();
  hanging.submit({.duration = soc::kMillisecond, .identifier = 1});
  machine.session.run_for(soc::kMillisecond);
  const host::GpuStamp stamp = urgent.submit({.duration = soc::kMicrosecond, .identifier = 2});
  ASSERT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }, 20 * soc::kMillisecond));
  ASSERT_EQ(machine.driver.messages.size(), 1u);
  const auto attention = std::bit_cast<GpuAcknowledgementRequest>(machine.driver.messages[0]);
  EXPECT_EQ(+attention.kind, +GpuAcknowledgementRequest::kKind);
  EXPECT_EQ(+attention.took_too_long, 1u);
  EXPECT_EQ(+attention.channel, hanging.channel);
}

// The limit is one check here. The work must have a whole period to stop, even if the request comes just before a check.
TEST(GpuSharing, ContinuesComputeWorkThatStopsInTime) {
  for (const soc::Time offset : {300, 600, 900}) {
    host::GpuMachine machine;
    machine.enable_power_control();
    machine.state_area.at<GpuStateArea>().compute_passes = 1;
    machine.gpu.compute.stopping_time = 400 * soc::kMicrosecond;
    host::GpuQueue &computing = machine.driver.add_queue(kCompute, 3),
                   &urgent = machine.driver.add_queue(kCompute);
    machine.session.boot();
    const host::GpuStamp stamp = computing.submit({.duration = 10 * soc::kMillisecond, .identifier = 1});
    machine.session.run_for(3 * soc::kMillisecond + offset * soc::kMicrosecond);
    urgent.submit({.duration = soc::kMicrosecond, .identifier = 2});
    EXPECT_TRUE(machine.wait_for(stamp));
    EXPECT_TRUE(machine.driver.messages.empty()) << "the work was aborted, offset " << offset;
  }
}

// The host does not read the firmware's events, so their ring is full. The firmware then waits when it reports that it
// stops the work. This delays a check, and the timer for the next check expires immediately afterwards.
TEST(GpuSharing, ContinuesComputeWorkThatStopsAfterADelayedCheck) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().compute_passes = 1;
  machine.driver.settings.event_classes = 1 << 5;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  machine.gpu.compute.stopping_time = 400 * soc::kMicrosecond;
  host::GpuQueue &computing = machine.driver.add_queue(kCompute, 3),
                 &urgent = machine.driver.add_queue(kCompute), &empty = machine.driver.add_queue(kVertex, 3);
  machine.session.boot();
  const host::GpuStamp stamp = computing.submit({.duration = 40 * soc::kMillisecond, .identifier = 1});
  machine.session.mailbox.enable_reading(false);
  // Each piece of empty work causes one event.
  for (u32 i = 1; i < kGpuEventRingEntryCount; ++i) ASSERT_TRUE(machine.wait_for(empty.submit({})));
  const auto &requests = machine.map_requests.at<GpuMemoryMapRequests>();
  const u32 progress = requests.progress;
  ASSERT_TRUE(machine.session.run_until([&] { return requests.progress != progress; }));
  machine.session.run_for(900 * soc::kMicrosecond);  // until shortly before the next check
  urgent.submit({.duration = soc::kMicrosecond, .identifier = 2});
  machine.session.run_for(5 * soc::kMillisecond);
  machine.session.mailbox.enable_reading(true);
  EXPECT_TRUE(machine.wait_for(stamp));
  machine.driver.read_new_reports();
  EXPECT_TRUE(machine.driver.messages.empty()) << "the work was aborted";
}

TEST(GpuSharing, ReportsThePriorityLevelThatPreemptedCompute) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue &computing = machine.driver.add_queue(kCompute, 2),
                 &drawing = machine.driver.add_queue(kPixel);
  machine.driver.settings.event_classes = 1 << 5;
  machine.session.boot();
  machine.driver.apply_settings();
  computing.submit({.duration = soc::kMillisecond, .identifier = 1});
  machine.session.run_for(300 * soc::kMicrosecond);
  // Submits more pixel work than can run simultaneously.
  for (u32 i = 0; i < 4; ++i) drawing.submit({.duration = 100 * soc::kMicrosecond});
  machine.session.run_for(100 * soc::kMicrosecond);
  machine.driver.read_new_reports();
  const auto preempted =
      std::ranges::find(machine.driver.events, static_cast<u32>(GpuEvent::kComputeWorkPreempted),
                        [](const GpuEventRecord &event) { return event.code_and_context & 0xFF'FFFF; });
  ASSERT_NE(preempted, machine.driver.events.end());
  EXPECT_EQ(preempted->arguments[0], u64{kCompute});
  EXPECT_EQ(preempted->arguments[1], 0u);
  EXPECT_EQ(preempted->arguments[2], 1u);
}

// The host limits the performance so much that the GPU is always off again before the next regular check. It draws
// each time the GPU is on.
TEST(GpuSharing, ContinuesPreemptedComputeWorkAlthoughTheGpuIsMostlyOff) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().absolute_cap = 10;
  host::GpuQueue &computing = machine.driver.add_queue(kCompute, 2),
                 &drawing = machine.driver.add_queue(kPixel);
  machine.session.boot();
  const host::GpuStamp stamp = computing.submit({.duration = 20 * soc::kMillisecond, .identifier = 1});
  machine.session.run_for(50 * soc::kMillisecond);
  for (u32 frame = 0; frame < 25; ++frame) {
    for (u32 i = 0; i < 3; ++i) drawing.submit({.duration = 100 * soc::kMicrosecond});
    ASSERT_TRUE(machine.wait_for(drawing.submit({.duration = 100 * soc::kMicrosecond})));
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_TRUE(stamp.is_reached());
}

// Budgets are in cycles of the GPU, and each check period has more cycles in a faster performance state.
TEST(GpuSharing, TimeBudgetFollowsTheGpusFrequency) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue &queue = machine.driver.add_queue(kCompute, 1);
  machine.session.boot();
  queue.submit({.duration = 300 * soc::kMillisecond});
  const auto budget_in_state = [&](u32 state) {
    EXPECT_TRUE(machine.session.run_until([&] { return machine.power_controller.state() == state; }));
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(machine.power_controller.state(), state);
    return queue.time_slice()->budget;
  };
  const u32 slow = budget_in_state(1);
  EXPECT_NEAR(budget_in_state(6), 6 * slow, slow / 10);
}

// Each context has more work than there is time for.
TEST(GpuSharing, GivesEachContextItsShare) {
  host::GpuMachine machine;
  machine.enable_power_control();
  std::vector<host::GpuQueue *> queues;
  for (u32 i = 0; i < 4; ++i) queues.push_back(&machine.driver.add_queue(kCompute, 1));
  machine.session.boot();
  u64 identifier = 0;
  for (u32 i = 0; i < 1000; ++i) {
    for (host::GpuQueue *const queue : queues)
      while (queue->has_space())
        queue->submit({.duration = 100 * soc::kMicrosecond, .identifier = ++identifier});
    machine.session.run_for(200 * soc::kMicrosecond);
  }
  const auto [least, most] = std::ranges::minmax(queues, {}, &host::GpuQueue::busy);
  EXPECT_LT(most->busy(), least->busy() * 3 / 2);
}
}  // namespace
