// needs: images/gpufw
// Work that the host gives to the GPU firmware.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "host/gpu/machine.h"

namespace {
TEST(GpuWork, StampReachesTheHostWithoutTheGpu) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kVertex);
  machine.session.boot();
  const host::GpuStamp stamp = queue.submit({});
  EXPECT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
  EXPECT_TRUE(machine.gpu.runs.empty());
}

TEST(GpuWork, IsReportedInTheClassesThatTheHostWants) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const auto run = [&](u32 classes) {
    machine.driver.settings.event_classes = classes;
    machine.driver.apply_settings();
    machine.driver.events.clear();
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
    machine.driver.collect();
    std::vector<u32> codes;
    for (const GpuEventRecord& event : machine.driver.events) codes.push_back(event.code_and_context);
    return codes;
  };
  const auto code = [](GpuEvent event) { return static_cast<u32>(event) | kInterruptThread << 24; };
  EXPECT_EQ(run(0), std::vector<u32>());
  EXPECT_EQ(run(1), (std::vector{code(GpuEvent::kComputeStarted), code(GpuEvent::kComputeEnded)}));
}

TEST(GpuWork, IsTranslatedByTheHostsTables) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  *machine.driver.page_tables[37].record = 0x8'1234'0000;
  machine.state_area.at<GpuStateArea>().valid_contexts[1] = 1 << 5;
  machine.session.boot();
  machine.gpu.logs = true;
  const auto run = [&] {
    machine.gpu.writes.clear();
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
    std::vector<soc::Storage::Write> writes;
    for (const soc::Storage::Write& write : machine.gpu.writes)
      if (write.offset >> 8 == 0x170) writes.push_back(write);
    return writes;
  };
  using Writes = std::vector<soc::Storage::Write>;
  EXPECT_EQ(run(), (Writes{{0x17030, 4, 0},
                           {0x17038, 4, machine.driver.addresses.root() >> 12},
                           {0x17030, 4, 37},
                           {0x17038, 4, 0x81'2340}}));
  EXPECT_EQ(run(), Writes());
  for (const auto& [changed, request] : {std::pair{1u << 22, 4u}, {1u << 12, 2u}, {1u, 1u}}) {
    *machine.driver.selector_words.record ^= changed;
    EXPECT_EQ(run(), (Writes{{0x17020, 4, request}}));
    EXPECT_EQ(run(), Writes());
  }
}

// Three pieces of work for one target; whoever waits for the target hears of them once.
TEST(GpuWork, ReachesItsTargetTogether) {
  for (const bool together : {false, true}) {
    SCOPED_TRACE(together);
    host::GpuMachine machine;
    machine.configuration->collects_targets = together;
    machine.driver.add_queue(kCompute);
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    const host::GpuSharedTarget target = queue.add_target(3);
    machine.session.boot();
    std::vector<u32> heard;  // how many pieces were done
    for (u32 i = 1; i <= 3; ++i) {
      const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .target = &target});
      ASSERT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
      machine.session.run_for(20 * soc::kMicrosecond);
      for (const GpuMessage& message : machine.driver.messages) {
        const auto notification = std::bit_cast<GpuNotification>(message);
        EXPECT_EQ(+notification.kind, +GpuNotification::kKind);
        EXPECT_EQ(notification.channels[0], 1u << 1);
        heard.push_back(i);
      }
      machine.driver.messages.clear();
    }
    EXPECT_EQ(heard, together ? std::vector<u32>{3} : (std::vector<u32>{1, 2, 3}));
    EXPECT_FALSE(target.record->is_listed);
  }
}

TEST(GpuWork, LostEventsAreCounted) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kVertex);
  machine.session.boot();
  machine.driver.settings.event_classes = 1 << 5;  // where only the work's entry into its queue is reported
  machine.driver.apply_settings();
  machine.session.mailbox.set_reading(false);
  u32 submitted = 0;
  u64 seen = 0, lost = 0;
  const auto submit = [&](u32 count) {
    for (const u32 end = submitted + count; submitted < end; ++submitted) {
      const host::GpuStamp stamp = queue.submit({});
      ASSERT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
    }
  };
  submit(kGpuEventRingEntries + 50);
  machine.driver.collect();
  submit(1);
  machine.driver.collect();
  for (const GpuEventRecord& event : machine.driver.events)
    static_cast<GpuEvent>(event.code_and_context & 0xFF'FFFF) == GpuEvent::kEventsLost
        ? lost += event.arguments[0]
        : ++seen;
  EXPECT_GT(lost, 0u);
  EXPECT_EQ(seen + lost, submitted);
}

TEST(GpuWork, TakesNothingThatMakesNoSense) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const auto empty = machine.pool.add<GpuChannelContext>(), endless = machine.pool.add<GpuChannelContext>();
  endless->ring = machine.pool.add<GpuCommandRing>();
  endless->time_slice = machine.pool.add<GpuTimeSlice>();
  machine.session.boot();
  const GpuWorkEntry entries[] = {{.data_master = kVertex, .context = empty},
                                  {.data_master = kCompute},
                                  {.data_master = kCompute, .context = {0x1000}},
                                  {.data_master = kCompute, .context = {~u64{7}}},
                                  {.data_master = kCompute, .context = empty, .channel = kGpuChannels},
                                  {.data_master = kCompute, .context = empty, .write = 1},
                                  {.data_master = kCompute, .context = endless, .write = 1}};
  for (const GpuWorkEntry& entry : entries) {
    machine.driver.push(entry, 0);
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.session.run_until([&] { return stamp.is_reached(); }));
  }
}

// Whatever the work of a lower level has done until then is kept.
TEST(GpuWork, IsStoppedForMoreUrgentWorkAndGoesOn) {
  for (const bool sleeps : {false, true}) {
    SCOPED_TRACE(sleeps);
    host::GpuMachine machine;
    machine.gpu.sleeps = sleeps;
    host::GpuQueue &urgent = machine.driver.add_queue(kCompute, 0),
                   &patient = machine.driver.add_queue(kCompute, 2);
    machine.session.boot();
    const host::GpuStamp last = patient.submit({.duration = soc::kMillisecond, .identifier = 1});
    machine.session.run_for(300 * soc::kMicrosecond);
    const host::GpuStamp first = urgent.submit({.duration = 100 * soc::kMicrosecond, .identifier = 2});
    ASSERT_TRUE(machine.session.run_until([&] { return first.is_reached(); }));
    EXPECT_FALSE(last.is_reached());
    ASSERT_TRUE(machine.session.run_until([&] { return last.is_reached(); }));

    const std::vector<soc::Gpu::Run>& runs = machine.gpu.runs;
    ASSERT_EQ(runs.size(), 3u);
    EXPECT_EQ(runs[1].identifier, 2u);
    EXPECT_LT(runs[1].begin - runs[0].end, 10 * soc::kMicrosecond);
    EXPECT_EQ(runs[0].end - runs[0].begin + runs[2].end - runs[2].begin, soc::kMillisecond);
  }
}

// Work begins only when all that it depends on has written its stamps, and stamps are written in order.
TEST(GpuWork, KeepsOrderAndDependenciesOverAllQueues) {
  host::GpuMachine machine;
  machine.gives_cacheable = true;
  std::vector<host::GpuQueue*> queues;
  for (u32 i = 0; i < 24; ++i)
    queues.push_back(&machine.driver.add_queue(static_cast<GpuDataMaster>(i % kDataMasters), i % kGpuLevels));
  machine.session.boot();

  std::map<u64, std::vector<host::GpuStamp>> expected;  // before the work with this identifier
  std::map<u64, host::GpuStamp> unfinished;             // work that the GPU has to run
  u64 ended = 0;
  machine.gpu.on_start = [&](const soc::Gpu::Work& work) {
    for (; ended < machine.gpu.runs.size(); ++ended)
      if (!machine.gpu.runs[ended].was_stopped) unfinished.erase(machine.gpu.runs[ended].identifier);
    for (const auto& [identifier, stamp] : unfinished) EXPECT_FALSE(stamp.is_reached());
    for (const host::GpuStamp& stamp : expected.at(work.identifier)) EXPECT_TRUE(stamp.is_reached());
  };

  std::mt19937 random(1);
  std::map<host::GpuQueue*, host::GpuStamp> last;
  std::vector<host::GpuStamp> stamps;
  u32 runs = 0;
  for (u64 i = 0; i < 10'000; ++i) {
    host::GpuQueue& queue = *queues[random() % queues.size()];
    host::GpuWork work{.identifier = i};
    if (queue.data_master == kCompute && random() % 2) work.duration = 1 + random() % 20'000, ++runs;
    for (u32 n = random() % (host::GpuQueue::kMostBarriers + 1); n && !stamps.empty(); --n)
      work.after.push_back(stamps[stamps.size() - 1 - random() % std::min<u64>(stamps.size(), 50)]);
    expected[i] = work.after;
    if (last.contains(&queue)) expected[i].push_back(last.at(&queue));
    ASSERT_TRUE(machine.session.run_until([&] { return queue.has_room(); }));
    stamps.push_back(queue.submit(work));
    last.insert_or_assign(&queue, stamps.back());
    if (work.duration) unfinished.emplace(i, stamps.back());
  }
  EXPECT_TRUE(machine.session.run_until(
      [&] { return std::ranges::all_of(stamps, [](const auto& stamp) { return stamp.is_reached(); }); }));
  EXPECT_EQ(std::ranges::count(machine.gpu.runs, false, &soc::Gpu::Run::was_stopped), runs);
  EXPECT_GT(machine.gpu.runs.size(), runs + 50) << "nothing was stopped for more urgent work";
}
}  // namespace
