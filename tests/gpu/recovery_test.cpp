// needs: images/gpufw
// Recovery from work that hangs, and from work that accesses invalid memory.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>
#include <utility>

#include "gpu/protocol/device_control.h"
#include "host/gpu/machine.h"

namespace {
using Outcome = soc::Gpu::Outcome;

std::vector<GpuRecoveryReport> reports(const host::GpuMachine& machine) {
  std::vector<GpuRecoveryReport> found;
  for (const GpuMessage& message : machine.driver.messages)
    if (message.words[0] == GpuRecoveryReport::kKind)
      found.push_back(std::bit_cast<GpuRecoveryReport>(message));
  return found;
}

// A vertex queue, the pixel queue that renders its frames, and a compute queue.
struct Queues {
  explicit Queues(host::GpuMachine& machine)
      : machine(machine),
        vertices(machine.driver.add_queue(kVertex)),
        pixels(machine.driver.add_queue(kPixel)),
        numbers(machine.driver.add_queue(kCompute)),
        buffer(machine.driver.add_buffer(2)) {}

  // Submits vertex, pixel and compute work; their identifiers are consecutive.
  void submit(u64 identifier, soc::Time duration, u32 pages) {
    const host::GpuVertexResults geometry = machine.driver.add_geometry(buffer);
    const host::GpuStamp first = vertices.submit({.duration = duration,
                                                  .identifier = identifier,
                                                  .after = last_picture,
                                                  .geometry = &geometry,
                                                  .pages = pages,
                                                  .rendered_by = &pixels});
    stamps.push_back(first);
    stamps.push_back(pixels.submit(
        {.duration = duration, .identifier = identifier + 1, .after = {first}, .geometry = &geometry}));
    if (fills_buffer) last_picture = {stamps.back()};
    stamps.push_back(numbers.submit({.duration = duration, .identifier = identifier + 2}));
  }
  // Submits vertex work that runs out of memory and then waits for the host's answer.
  host::GpuStamp submit_waiting_work() {
    const host::GpuVertexResults geometry = machine.driver.add_geometry(buffer);
    return vertices.submit({.duration = soc::kMillisecond,
                            .geometry = &geometry,
                            .pages = 200,
                            .rendered_by = &pixels,
                            .partial_render_needs_permission = true});
  }
  bool run() {
    return machine.session.run_until(
        [&] { return std::ranges::all_of(stamps, [](const auto& stamp) { return stamp.is_reached(); }); });
  }

  host::GpuMachine& machine;
  host::GpuQueue &vertices, &pixels, &numbers;
  host::GpuBuffer& buffer;
  std::vector<host::GpuStamp> stamps, last_picture;
  // Whether a frame fills the buffer, so that each frame must wait for the previous one.
  bool fills_buffer = false;
};

// Answers the firmware's request for memory, so that the vertex work continues.
void continue_waiting_work(host::GpuMachine& machine) {
  const auto request = std::bit_cast<GpuPartialRenderRequest>(machine.driver.messages.at(0));
  machine.driver.messages.clear();
  machine.driver.control(
      GpuPartialRenderAnswer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                             .is_granted = true,
                             .instance = request.instance,
                             .token = request.token});
}

TEST(GpuRecovery, ReportsTheFaultyWorkAndContinuesTheRest) {
  for (const Outcome outcome : {Outcome::kHung, Outcome::kFaulted})
    for (const u32 faulty : {kVertex, kPixel, kCompute}) {
      SCOPED_TRACE(testing::Message() << (outcome == Outcome::kHung ? "hang " : "fault ") << faulty);
      host::GpuMachine machine;
      machine.enable_power_control();
      Queues queues(machine);
      machine.session.boot();
      machine.gpu.outcome = [&](u64 identifier) {
        return identifier == 10 + faulty ? outcome : Outcome::kCompleted;
      };
      for (const u64 identifier : {0, 10, 20}) queues.submit(identifier, soc::kMillisecond, 10);
      ASSERT_TRUE(queues.run());
      const std::vector<GpuRecoveryReport> reported = reports(machine);
      ASSERT_EQ(reported.size(), 1u);
      EXPECT_EQ(reported[0].channel, faulty) << "each has a queue";
      EXPECT_EQ(machine.recoveries.count, 1u);
      const GpuInFlightWorkReport& report = machine.state_area.at<GpuStateArea>().in_flight;
      EXPECT_EQ(
          std::ranges::count_if(report.work, [](const GpuInFlightWork& work) { return work.flags & 2; }), 1);
      machine.gpu.runs.clear();
      queues.submit(30, soc::kMillisecond, 10);
      ASSERT_TRUE(queues.run());
      EXPECT_EQ(std::ranges::count(machine.gpu.runs, false, &soc::Gpu::WorkPeriod::was_stopped), 3);
      EXPECT_EQ(machine.gpu.buffers.pages_in_use(queues.buffer.id), 0u);
    }
}

TEST(GpuRecovery, BlamesHangingWorkInsteadOfWorkThatWaitsForMemory) {
  host::GpuMachine machine;
  machine.enable_power_control();
  Queues queues(machine);
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kHung : Outcome::kCompleted; };
  queues.submit_waiting_work();
  machine.session.run_for(2 * soc::kMillisecond);
  queues.numbers.submit({.duration = soc::kMillisecond, .identifier = 1});
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  ASSERT_EQ(reports(machine).size(), 1u);
  EXPECT_EQ(reports(machine)[0].channel, queues.numbers.channel);
}

// The firmware's threads keep running during a recovery, so they may start work just before the GPU is reset. The
// report must include this work.
TEST(GpuRecovery, ReportsAllLostWork) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.driver.settings.recovery_holds_threads = machine.driver.settings.powers_down_when_idle = 0;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  // This work switches the GPU on. It stays on, since `powers_down_when_idle` is 0.
  ASSERT_TRUE(machine.wait_for(queue.submit({.duration = soc::kMicrosecond})));
  const GpuInFlightWorkReport& report = machine.state_area.at<GpuStateArea>().in_flight;
  u32 lost = 0;
  for (soc::Time delay = 2000; delay < 3000; delay += 40) {
    SCOPED_TRACE(delay);
    machine.gpu.runs.clear();
    // Longer than the recovery: work that ends before the GPU is reset is in the report, but not lost.
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMillisecond});
    machine.session.run_for(delay);
    machine.gpu.fault(kVertex, 0);
    ASSERT_TRUE(machine.wait_for(stamp));
    const bool is_lost = std::ranges::count(machine.gpu.runs, true, &soc::Gpu::WorkPeriod::was_stopped);
    EXPECT_EQ(report.work[0].flags & 1, is_lost);
    if (is_lost) {
      EXPECT_EQ(report.work[0].stamp, stamp.value);
    }
    lost += is_lost;
  }
  EXPECT_GT(lost, 0u);
}

// Random failures at random times: during other recoveries, while buffers are full, and while the GPU changes its
// performance state, is switched off or is about to sleep.
class RandomFaults {
 public:
  explicit RandomFaults(u32 seed) : random_(seed) {
    machine_.enable_power_control();
    machine_.driver.settings.recovery_holds_threads = seed % 2;
    machine_.driver.settings.event_classes = 0x7F;
    state_.settings = machine_.driver.settings;
    machine_.recoveries.answer_delay = (1 + below(500)) * soc::kMicrosecond;
    machine_.gpu.outcome = [this](u64) {
      return one_in(20) ? one_in(2) ? Outcome::kHung : Outcome::kFaulted : Outcome::kCompleted;
    };
    for (Queues& queues : queues_) queues.fills_buffer = true;
    machine_.session.boot();
  }

  void perform_random_action() {
    submit((1 + below(500)) * soc::kMicrosecond, below(100));
    if (one_in(8)) machine_.session.run_for(below(10 * soc::kMillisecond));
    if (one_in(10)) sleep();
    if (one_in(20)) request_recovery();
    if (one_in(16)) state_.absolute_cap = 30 + below(500);
    if (one_in(16) && machine_.power_controller.state()) machine_.gpu.fault(below(3), 0);
  }

  bool all_work_ends() {
    machine_.gpu.outcome = [](u64) { return Outcome::kCompleted; };
    return std::ranges::all_of(queues_, [](Queues& queues) { return queues.run(); });
  }

 private:
  u32 below(u64 end) { return static_cast<u32>(random_() % end); }
  bool one_in(u32 count) { return below(count) == 0; }

  void submit(soc::Time duration, u32 pages) {
    Queues& queues = queues_[below(2)];
    ASSERT_TRUE(machine_.session.run_until([&] { return queues.numbers.has_space(); }));
    queues.submit(identifier_ += 3, duration, pages);
  }

  void sleep() {
    host::ManagementProtocol& management = machine_.session.management;
    management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(machine_.session.run_until([&] { return management.power() == KSQ_POWER_SLEEP; }));
    EXPECT_EQ(machine_.power_controller.state(), 0u);
    machine_.session.run_for(below(5 * soc::kMillisecond));
    management.request_power(KSQ_POWER_ON);
  }

  // Requests a recovery and waits until one begins. The firmware may start a recovery of its own first, which makes the
  // request obsolete.
  void request_recovery() {
    const auto& requests = machine_.map_requests.at<GpuMemoryMapRequests>();
    const u64 token = requests.token;
    machine_.recoveries.request();
    ASSERT_TRUE(machine_.session.run_until([&] { return requests.token != token; }));
  }

  std::mt19937 random_;
  u64 identifier_ = 0;
  host::GpuMachine machine_;
  GpuStateArea& state_ = machine_.state_area.at<GpuStateArea>();
  Queues queues_[2] = {Queues(machine_), Queues(machine_)};
};

TEST(GpuRecovery, AllSubmittedWorkEndsDespiteRandomFaults) {
  constexpr u32 kFaultAsItGoesOff = 1004, kGivenUpBeforeItGoesOff = 20080;
  for (const u32 seed : {0u, 1u, 2u, 3u, 4u, 5u, 6u, 7u, kFaultAsItGoesOff, kGivenUpBeforeItGoesOff}) {
    SCOPED_TRACE(seed);
    RandomFaults faults(seed);
    for (u32 i = 0; i < 60; ++i) faults.perform_random_action();
    EXPECT_TRUE(faults.all_work_ends());
  }
}

// The host has abandoned all submitted work, and gets no stamps for it.
TEST(GpuRecovery, CanBeRequestedByTheHost) {
  for (const bool is_idle : {false, true})
    for (const u32 holds : {0, 1}) {
      SCOPED_TRACE(testing::Message() << is_idle << holds);
      host::GpuMachine machine;
      machine.enable_power_control();
      machine.driver.settings.recovery_holds_threads = holds;
      machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
      Queues queues(machine);
      machine.session.boot();
      for (u32 round = 0; round < 2; ++round) {
        machine.gpu.outcome = [](u64) { return Outcome::kHung; };
        if (!is_idle) queues.submit(0, soc::kMillisecond, 0);
        machine.session.run_for((is_idle ? 20 : 1) * soc::kMillisecond);
        machine.gpu.outcome = [](u64) { return Outcome::kCompleted; };
        machine.recoveries.request();
        ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == round + 1; }));
        machine.session.run_for(soc::kMillisecond);
        EXPECT_EQ(queues.numbers.time_slice()->channels[0], 0u) << "nothing of its context is left";
        queues.submit(0, soc::kMillisecond, 0);
        ASSERT_TRUE(queues.run());
      }
      EXPECT_TRUE(reports(machine).empty());
    }
}

// The GPU's use is capped, so the firmware requests to switch it off for a part of the control period as soon as it is
// on. The recovery discards this request. The firmware must not wait for it afterwards.
TEST(GpuRecovery, GpuIsSwitchedOffAfterARecoveryDuringItsPowerUp) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().absolute_cap = 10;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const auto is_off = [&] { return !machine.power_controller.state(); };
  for (soc::Time delay = 0; delay < 5 * soc::kMicrosecond; delay += 100) {
    SCOPED_TRACE(delay);
    machine.session.run_for(20 * soc::kMillisecond);
    queue.submit({.duration = soc::kMillisecond});
    machine.session.run_for(delay);
    const u32 next = machine.recoveries.count + 1;
    machine.recoveries.request();
    ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == next; }));
    machine.session.run_for(soc::kMillisecond);
    ASSERT_TRUE(machine.session.run_until(is_off, 100 * soc::kMillisecond));
  }
}

// The request to sleep arrives just when the firmware begins to switch the GPU off for a part of the control period. The
// firmware then waits until the GPU is off, but the recovery discards the event that ends this wait.
TEST(GpuRecovery, CoprocessorStillSleepsAfterARequestedRecovery) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().absolute_cap = 50;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  host::ManagementProtocol& management = machine.session.management;
  const GpuPowerRecord& power = *machine.driver.power.record;
  machine.session.boot();
  for (soc::Time early = 2 * soc::kMicrosecond; early < 8 * soc::kMicrosecond; early += 250) {
    SCOPED_TRACE(early);
    queue.submit({.duration = 30 * soc::kMillisecond});
    const auto period_ends = [&] {
      const soc::Time end = power.end * soc::kMicrosecond / 24 - early, now = machine.chip.core.now();
      return machine.power_controller.state() && now < end && now + soc::kMicrosecond > end;
    };
    while (!period_ends()) machine.chip.core.run_for(500);
    management.request_power(KSQ_POWER_SLEEP);
    for (u32 i = 0; i < 100 && !power.off_requested; ++i) machine.chip.core.run_for(250);
    machine.recoveries.request();
    ASSERT_TRUE(machine.session.run_until([&] { return management.power() == KSQ_POWER_SLEEP; }));
    management.request_power(KSQ_POWER_ON);
    ASSERT_TRUE(machine.session.run_until([&] { return management.is_up(); }));
    ASSERT_TRUE(machine.wait_for(queue.submit({.duration = soc::kMicrosecond})));
  }
}

// Targets are reported in order, so a discarded target must not stay in front of later ones.
TEST(GpuRecovery, HostIsNotifiedAboutWorkAfterARequestedRecovery) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->collects_targets = 1;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const host::GpuSharedTarget discarded = queue.add_render_target(1), later = queue.add_render_target(1);
  machine.session.boot();
  queue.submit({.duration = soc::kSecond, .target = &discarded});
  machine.session.run_for(soc::kMillisecond);
  machine.recoveries.request();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  ++*discarded.commands.record;  // this target is used again, too
  for (const host::GpuSharedTarget* const target : {&later, &discarded}) {
    machine.driver.messages.clear();
    queue.submit({.duration = soc::kMillisecond, .target = target});
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
    EXPECT_EQ(machine.driver.messages[0].words[0], +GpuCompletionNotification::kKind);
  }
}

// After the host has requested a recovery, it may use the memory of the abandoned work's geometry and parameter buffer
// for something else.
TEST(GpuRecovery, DoesNotTouchTheMemoryOfAbandonedWork) {
  host::GpuMachine machine;
  machine.enable_power_control();
  Queues queues(machine);
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kFaulted : Outcome::kHung; };
  const host::GpuVertexResults geometry = machine.driver.add_geometry(queues.buffer);
  queues.vertices.submit(
      {.duration = soc::kMillisecond, .geometry = &geometry, .rendered_by = &queues.pixels});
  machine.session.run_for(soc::kMillisecond);
  machine.recoveries.request();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  GpuParameterBuffer& reused = *queues.buffer.record.record;
  reused.rendered = *queues.buffer.issued.record + 1;
  reused.needs_rebuild = 0;
  ASSERT_TRUE(machine.wait_for(queues.numbers.submit({.duration = soc::kMillisecond, .identifier = 1})));
  EXPECT_EQ(machine.recoveries.count, 2u);
  EXPECT_EQ(+reused.needs_rebuild, 0u);
  EXPECT_EQ(+geometry.state->is_aborted, 0u);
}

// The firmware waits for the host's answer (host_is_done) in each recovery. Here, the host repeats its answer after the
// first recovery. This must not count as the answer in the second one.
TEST(GpuRecovery, IgnoresTheHostsAnswerToAPreviousRecovery) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64) { return Outcome::kFaulted; };
  machine.recoveries.answer_delay = soc::kMillisecond;
  auto& requests = machine.map_requests.at<GpuMemoryMapRequests>();
  const auto& changes = machine.power_controller.changes;
  for (u32 round = 1; round <= 2; ++round) {
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMillisecond, .identifier = round});
    u64 before = 0;
    ASSERT_TRUE(machine.session.run_until([&] {
      const bool is_done = machine.recoveries.count == round;
      if (!requests.recovery_pending && !is_done) before = changes.size();
      return is_done;
    }));
    EXPECT_EQ(changes.size(), before) << "the GPU is restarted when the host has done its part";
    ASSERT_TRUE(machine.wait_for(stamp));
    requests.host_is_done = 1;
  }
}

// The host has answered the first recovery twice. In the second one, which it requests, it also discards the work that
// it submits before its answer. The firmware must not begin this work.
TEST(GpuRecovery, DoesNotBeginWorkThatTheHostStillDiscards) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.recoveries.request();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  machine.session.run_for(100 * soc::kMicrosecond);
  machine.map_requests.at<GpuMemoryMapRequests>().host_is_done = 1;
  machine.recoveries.answer_delay = soc::kMillisecond;
  machine.recoveries.request();
  queue.submit({.duration = soc::kMicrosecond});
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 2; }));
  machine.session.run_for(soc::kMillisecond);
  EXPECT_TRUE(machine.gpu.runs.empty());
}

// Earlier firmware has crashed while it waited for the host's answer in a recovery. If this recovery still seemed to be
// pending, the host would answer its next request too early, and the firmware would wait forever.
TEST(GpuRecovery, CanBeRequestedAfterACrashDuringARecovery) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.map_requests.at<GpuMemoryMapRequests>().recovery_pending = 1;
  machine.recoveries.answer_delay = 100;  // less than the firmware needs to begin the recovery
  machine.session.boot();
  machine.recoveries.request();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  EXPECT_TRUE(machine.wait_for(queue.submit({.duration = soc::kMicrosecond})));
}

// The second fault occurs after the GPU's restart, but before the firmware has ended the work that was lost.
TEST(GpuRecovery, EndsLostWorkEvenIfTheRestartedGpuFaultsAtOnce) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const auto& changes = machine.power_controller.changes;
  for (soc::Time delay = 0; delay < 10 * soc::kMicrosecond; delay += soc::kMicrosecond) {
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMillisecond});
    machine.session.run_for(100 * soc::kMicrosecond);
    const u64 restarted = changes.size() + 2;
    machine.gpu.fault(kCompute, 0);
    ASSERT_TRUE(machine.session.run_until([&] { return changes.size() == restarted; }));
    machine.session.run_for(delay);
    machine.gpu.fault(kCompute, 0);
    ASSERT_TRUE(machine.wait_for(stamp)) << delay;
  }
}

// The host can read the report as soon as it is in the ring, and may answer before the firmware starts to wait.
TEST(GpuRecovery, DoesNotMissAnImmediateAnswerFromTheHost) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64) { return Outcome::kFaulted; };
  machine.driver.on_recovery = [&](const GpuRecoveryReport&) {
    machine.map_requests.at<GpuMemoryMapRequests>().host_is_done = 1;
  };
  const host::GpuStamp stamp = queue.submit({.duration = soc::kMillisecond});
  while (reports(machine).empty()) {
    machine.chip.core.run_for(10);
    machine.driver.read_new_reports();
  }
  EXPECT_TRUE(machine.wait_for(stamp));
}

// The recovery does not hold the threads. One of them constantly checks whether the last work can be accepted. This
// work waits for other work, which can only begin after the recovery, when even the least urgent thread has answered.
TEST(GpuRecovery, EndsWhileTheFirmwareConstantlyChecksWaitingWork) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.driver.settings.recovery_holds_threads = 0;
  GpuStateArea& state = machine.state_area.at<GpuStateArea>();
  state.settings = machine.driver.settings;
  state.second_idle[0] = 1;
  host::GpuQueue &first = machine.driver.add_queue(kCompute), &second = machine.driver.add_queue(kPixel);
  const host::GpuStamp word{machine.pool.add<u32>(), 1, kNoGpuChannel};
  machine.session.boot();
  const host::GpuStamp next = first.submit({.duration = soc::kMicrosecond, .after = {word}});
  const host::GpuStamp last =
      second.submit({.duration = soc::kMicrosecond, .after = {next}, .waits_unaccepted = true});
  machine.session.run_for(soc::kMillisecond);
  machine.gpu.fault(kCompute, 0);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.recoveries.count, 1u);
  *word.word.record = 1;
  machine.driver.apply_settings();  // rings a doorbell
  EXPECT_TRUE(machine.session.run_until([&] { return last.is_reached(); }, 20 * soc::kMillisecond));
}

// The work seemed to hang when it was checked, but ends before the recovery starts.
TEST(GpuRecovery, IsSkippedIfTheSuspectedWorkEnds) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kCompleted : Outcome::kHung; };
  machine.gpu.compute.can_be_ended = true;
  const host::GpuStamp slow = queue.submit({.duration = soc::kMillisecond});
  while (machine.driver.compute->progress[0].state == GpuQueueProgress::kProgressing)
    machine.session.chip.core.run_for(10);
  machine.gpu.write(0x11F00, 4, 1 << 5);  // ends the work
  ASSERT_TRUE(machine.wait_for(slow));
  EXPECT_TRUE(machine.wait_for(queue.submit({.duration = soc::kMillisecond, .identifier = 1})));
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// The GPU's progress counters begin at 0 again after a power-up, so the first check finds the same values as last time.
TEST(GpuRecovery, IsNotCausedByEqualWorkAfterAPowerCycle) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->progress_check_period = 2 * 24'000;  // in ticks: 2 ms
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  for (u32 i = 0; i < 5; ++i) {
    ASSERT_TRUE(machine.wait_for(queue.submit({.duration = 3 * soc::kMillisecond})));
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.power_controller.state(); }));
  }
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// The host lets vertex work continue without new memory. While the GPU has not noticed this, the work looks the same as
// at the previous check.
TEST(GpuRecovery, IsNotCausedByWorkThatWaitsForMemoryAgain) {
  host::GpuMachine machine;
  machine.enable_power_control();
  Queues queues(machine);
  machine.session.boot();
  const GpuVertexMasterState& vertex = *machine.driver.vertex.record;
  queues.submit_waiting_work();
  for (u32 round = 0; round < 2; ++round) {
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
    continue_waiting_work(machine);
    while (vertex.partial_render != GpuPartialRenderAnswer::kResume) machine.chip.core.run_for(10);
    machine.gpu.buffers.hold(queues.buffer.id, true);  // delays the GPU
    machine.session.run_for(soc::kMillisecond);        // one check
    machine.gpu.buffers.hold(queues.buffer.id, false);
  }
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// The host does not read the firmware's events. When their ring is full, the firmware waits for some time, and then
// performs two checks immediately after each other. Running work makes no progress between them.
TEST(GpuRecovery, IsNotCausedByADelayedCheck) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.driver.settings.event_classes = ~0u;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp stamp = queue.submit({.duration = 300 * soc::kMillisecond});
  machine.session.run_for(soc::kMillisecond);
  machine.session.mailbox.enable_reading(false);
  machine.session.run_for(200 * soc::kMillisecond);
  machine.session.mailbox.enable_reading(true);
  ASSERT_TRUE(machine.wait_for(stamp));
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// While the first vertex work waits for memory, the second one starts so slowly that the firmware suspects a hang. After
// its end, nothing makes progress any more, but the firmware must still read the host's answer.
TEST(GpuRecovery, IsNotCausedByWaitingWorkAfterASlowStart) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->progress_check_period = 400 * 24;  // in ticks: 400 us
  Queues first(machine), second(machine);
  machine.session.boot();
  const host::GpuStamp stamp = first.submit_waiting_work();
  ASSERT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
  machine.gpu.start_up = 900 * soc::kMicrosecond;
  const host::GpuVertexResults other = machine.driver.add_geometry(second.buffer);
  ASSERT_TRUE(machine.wait_for(second.vertices.submit(
      {.duration = soc::kMicrosecond, .identifier = 1, .geometry = &other, .rendered_by = &second.pixels})));
  while (first.buffer.blocks() < 8) first.buffer.add_block();
  continue_waiting_work(machine);
  EXPECT_TRUE(machine.wait_for(stamp));
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// Even if the host has disabled the detection of hangs, compute work that ignores a stop request must not run forever.
TEST(GpuRecovery, EndsComputeWorkThatDoesNotStop) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->detects_hangs = 0;
  machine.driver.settings.compute_request_period = 4;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kCompleted : Outcome::kHung; };
  queue.submit({.duration = soc::kMillisecond});
  const host::GpuStamp next = queue.submit({.duration = soc::kMillisecond, .identifier = 1});
  ASSERT_TRUE(machine.wait_for(next));
  EXPECT_EQ(+machine.driver.recovery->reason, +GpuRecoveryRecord::kIgnoredStop);
  ASSERT_EQ(reports(machine).size(), 1u);
  EXPECT_EQ(reports(machine)[0].channel, 0u);
  machine.gpu.fault(kCompute, 0);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 2; }));
  EXPECT_EQ(machine.state_area.at<GpuStateArea>().in_flight.reason, +GpuRecoveryRecord::kHangOrFault)
      << "a fault has nothing to do with that";
}

// The firmware may only restart the GPU if the work still runs at the tenth check after the request to stop it.
TEST(GpuRecovery, IsSkippedIfComputeWorkStopsInTime) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->detects_hangs = 0;
  machine.driver.settings.compute_request_period = 8;
  machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64) { return Outcome::kHung; };
  const host::GpuStamp stamp = queue.submit({.duration = soc::kMillisecond});
  ASSERT_TRUE(
      machine.session.run_until([&] { return machine.driver.compute->instance.stop_requested == 1; }));
  machine.session.run_for(9500 * soc::kMicrosecond);  // 9 checks
  machine.gpu.compute.can_be_ended = true;
  machine.gpu.write(0x11F00, 4, 1 << 5);  // ends the work
  EXPECT_TRUE(machine.wait_for(stamp));
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// If the firmware did not clear the scratch memory, the next vertex work would use the lost work's data there as its
// own.
TEST(GpuRecovery, ClearsTheScratchMemoryOfVertexWork) {
  for (const u64 size : {u64{3} * kGpuPageSize, u64{20} << 20}) {
    SCOPED_TRACE(size);
    host::GpuMachine machine;
    machine.enable_power_control();
    host::GpuQueue &vertices = machine.driver.add_queue(kVertex), &pixels = machine.driver.add_queue(kPixel);
    const host::GpuVertexResults geometry = machine.driver.add_geometry(machine.driver.add_buffer(2));
    const host::GpuAddressSpace::MappedBuffer scratch = machine.driver.addresses.add(size);
    std::ranges::fill(scratch.bytes, std::byte{0xFF});
    GpuSettings& settings = machine.state_area.at<GpuStateArea>().settings;
    settings.recovery_holds_threads = 0;
    machine.session.boot();
    settings.recovery_holds_threads = 1;  // the firmware reads this setting at each recovery
    machine.gpu.outcome = [](u64) { return Outcome::kFaulted; };
    const host::GpuStamp stamp = vertices.submit(
        {.duration = soc::kMillisecond, .geometry = &geometry, .rendered_by = &pixels, .scratch = &scratch});
    ASSERT_TRUE(machine.wait_for(stamp));
    EXPECT_EQ(std::ranges::count(scratch.bytes, std::byte{}), scratch.bytes.size());
  }
}

// The restarted GPU has lost the work's times. The firmware must not report the start of its own clock instead.
TEST(GpuRecovery, ReportsNoTimesForLostWork) {
  host::GpuMachine machine;
  machine.enable_power_control();
  machine.configuration->time_offset = 1'000'000;
  machine.gpu.outcome = [](u64) { return Outcome::kHung; };
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp lost = queue.submit({.duration = soc::kMillisecond});
  ASSERT_TRUE(machine.wait_for(lost));
  EXPECT_EQ(queue.times_of(lost).begin, 0u);
  EXPECT_EQ(queue.times_of(lost).end, 0u);
}

// Tests recoveries that the firmware starts, and those that the host requests.
TEST(GpuRecovery, KeepsTheGpusStatistics) {
  constexpr soc::Time kDuration = 100 * soc::kMillisecond;
  for (const bool host_asks : {false, true}) {
    SCOPED_TRACE(host_asks);
    host::GpuMachine machine;
    machine.enable_power_control();
    GpuPowerRecord& record = *machine.driver.power.record;
    for (float& power : record.power_of_state) power = 1;  // in watts
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    machine.session.boot();
    ASSERT_TRUE(machine.wait_for(queue.submit({.duration = 20 * soc::kMillisecond})));
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.power_controller.state(); }));

    machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kFaulted : Outcome::kCompleted; };
    queue.submit({.duration = 20 * soc::kMillisecond, .identifier = 1});
    if (host_asks) machine.session.run_for(15 * soc::kMillisecond);
    if (host_asks) machine.recoveries.request();
    ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
    const u64 before = record.energy;
    ASSERT_TRUE(machine.wait_for(queue.submit({.duration = kDuration})));
    EXPECT_NEAR(static_cast<double>(record.energy - before), kDuration / soc::kMicrosecond, 16'000) << "uJ";

    soc::Time was_off = 0, since = 0;
    for (const auto& [at, state] : machine.power_controller.changes) {
      if (state && since) was_off += at - std::exchange(since, 0);
      if (!state) since = at;
    }
    machine.driver.read_new_reports();
    u64 reported = 0;
    bool is_first = true;
    for (const GpuStatisticRecord& statistic : machine.driver.statistics)
      if (statistic.kind == kStatisticPoweredOn && !std::exchange(is_first, false))
        reported += statistic.time;
    EXPECT_NEAR(static_cast<double>(reported) / 24'000, static_cast<double>(was_off) / soc::kMillisecond,
                0.5);
  }
}

// On this GPU, the firmware does not control the power, so nothing would switch the GPU on again after the recovery.
TEST(GpuRecovery, LeavesTheGpuOnIfTheFirmwareDoesNotControlItsPower) {
  for (const bool host_asks : {false, true}) {
    SCOPED_TRACE(host_asks);
    host::GpuMachine machine;
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    machine.session.boot();
    machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kFaulted : Outcome::kCompleted; };
    queue.submit({.duration = soc::kMillisecond, .identifier = 1});
    if (host_asks) machine.recoveries.request();
    ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
    EXPECT_TRUE(machine.wait_for(queue.submit({.duration = soc::kMillisecond})));
  }
}

TEST(GpuRecovery, ProgressCounterShowsWhetherWorkHangs) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) { return identifier ? Outcome::kHung : Outcome::kCompleted; };
  const auto progress_in = [&](soc::Time time) {
    const u32 before = machine.map_requests.at<GpuMemoryMapRequests>().progress;
    machine.session.run_for(time);
    return machine.map_requests.at<GpuMemoryMapRequests>().progress - before;
  };
  const host::GpuStamp stamp = queue.submit({.duration = 12 * soc::kMillisecond});
  queue.submit({.duration = soc::kMillisecond, .identifier = 1});
  EXPECT_NEAR(progress_in(10 * soc::kMillisecond), 10, 1);
  ASSERT_TRUE(machine.wait_for(stamp));
  progress_in(1100 * soc::kMicrosecond);
  EXPECT_EQ(progress_in(soc::kMillisecond), 0u);
}
}  // namespace
