// needs: images/gpufw
// Work that the host submits to the GPU firmware.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <functional>
#include <span>

#include "host/gpu/machine.h"

namespace {
TEST(GpuWork, EmptyWorkCompletesWithoutStartingTheGpu) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kVertex);
  machine.session.boot();
  const host::GpuStamp stamp = queue.submit({});
  EXPECT_TRUE(machine.wait_for(stamp));
  EXPECT_TRUE(machine.gpu.runs.empty());
}

TEST(GpuWork, UsesAllInstancesUnlessTheHostSelectsSome) {
  for (const auto& [selected, used] : {std::pair{0u, 3u}, {2u, 2u}}) {
    SCOPED_TRACE(selected);
    host::GpuMachine machine;
    machine.configuration->instances[kPixel] = selected;
    host::GpuQueue* const queues[] = {&machine.driver.add_queue(kPixel), &machine.driver.add_queue(kPixel)};
    machine.session.boot();
    for (host::GpuQueue* const queue : queues) queue->submit({.duration = 100 * soc::kMicrosecond});
    machine.session.run_for(soc::kMillisecond);
    u32 instances = 0;
    for (const soc::Gpu::WorkPeriod& run : machine.gpu.runs) instances |= 1 << run.instance;
    EXPECT_EQ(instances, used);
  }
}

TEST(GpuWork, ReportsEventsOnlyIfTheHostEnablesThem) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const auto run = [&](u32 classes) {
    machine.driver.settings.event_classes = classes;
    machine.driver.apply_settings();
    machine.driver.events.clear();
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.wait_for(stamp));
    machine.driver.read_new_reports();
    std::vector<u32> codes;
    for (const GpuEventRecord& event : machine.driver.events) codes.push_back(event.code_and_context);
    return codes;
  };
  const auto code = [](GpuEvent event) { return static_cast<u32>(event) | kInterruptThread << 24; };
  EXPECT_EQ(run(0), std::vector<u32>());
  EXPECT_EQ(run(1),
            (std::vector{code(GpuEvent::kComputeWorkStarted), code(GpuEvent::kComputeWorkTimeMeasured),
                         code(GpuEvent::kComputeWorkEnded)}));
}

TEST(GpuWork, ShowsTheHostWhichChannelsHaveComputeWork) {
  host::GpuMachine machine;
  host::GpuQueue& drawing = machine.driver.add_queue(kVertex);
  host::GpuQueue& computing = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const GpuSchedulerBlock& shared = machine.shared_table.at<GpuSharedTable>().scheduler;
  const auto shown = [&] {
    return std::popcount(+shared.compute_channels[0]) + std::popcount(+shared.compute_channels[1]);
  };
  const host::GpuStamp computed = computing.submit({.duration = 200 * soc::kMicrosecond});
  const host::GpuStamp drawn = drawing.submit({.after = {computed}});
  machine.session.run_for(150 * soc::kMicrosecond);
  EXPECT_EQ(shown(), 1);
  EXPECT_TRUE(machine.wait_for(drawn) && machine.wait_for(computed));
  machine.session.run_for(50 * soc::kMicrosecond);
  EXPECT_EQ(shown(), 0);
}

TEST(GpuWork, UsesTheHostsPageTables) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  *machine.driver.page_tables[37].record = 0x8'1234'0000;
  machine.state_area.at<GpuStateArea>().valid_contexts[1] = 1 << 5;
  machine.session.boot();
  machine.gpu.logs = true;
  const auto run = [&] {
    machine.gpu.writes.clear();
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.wait_for(stamp));
    std::vector<soc::RegisterStorage::Write> writes;
    for (const soc::RegisterStorage::Write& write : machine.gpu.writes)
      if (write.offset >> 8 == 0x170) writes.push_back(write);
    return writes;
  };
  using Writes = std::vector<soc::RegisterStorage::Write>;
  EXPECT_EQ(run(), (Writes{{0x17030, 4, 0},
                           {0x17038, 4, machine.driver.addresses.root_table() >> 12},
                           {0x17030, 4, 37},
                           {0x17038, 4, 0x81'2340}}));
  EXPECT_EQ(run(), Writes());
  for (const auto& [changed, request] : {std::pair{1u << 22, 4u}, {1u << 12, 2u}, {1u, 1u}}) {
    *machine.driver.selector_words.record ^= changed;
    EXPECT_EQ(run(), (Writes{{0x17020, 4, request}}));
    EXPECT_EQ(run(), Writes());
  }
}

// Three pieces of work count towards one target; the host gets a single message when it is reached.
TEST(GpuWork, ThreePiecesCanShareOneCompletionMessage) {
  for (const bool together : {false, true}) {
    SCOPED_TRACE(together);
    host::GpuMachine machine;
    machine.configuration->collects_targets = together;
    machine.driver.add_queue(kCompute);
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    const host::GpuSharedTarget target = queue.add_render_target(3);
    machine.session.boot();
    std::vector<u32> heard;  // for each message to the host: number of pieces of work that were complete
    for (u32 i = 1; i <= 3; ++i) {
      const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .target = &target});
      ASSERT_TRUE(machine.wait_for(stamp));
      machine.session.run_for(20 * soc::kMicrosecond);
      for (const GpuMessage& message : machine.driver.messages) {
        const auto notification = std::bit_cast<GpuCompletionNotification>(message);
        EXPECT_EQ(+notification.kind, +GpuCompletionNotification::kKind);
        EXPECT_EQ(notification.channels[0], 1u << 1);
        heard.push_back(i);
      }
      machine.driver.messages.clear();
    }
    EXPECT_EQ(heard, together ? std::vector<u32>{3} : (std::vector<u32>{1, 2, 3}));
    EXPECT_FALSE(target.record->is_listed);
  }
}

TEST(GpuWork, QueuesWithTheSameTargetListCanShareOneCompletionMessage) {
  host::GpuMachine machine;
  machine.configuration->collects_targets = 1;
  host::GpuQueue& compute = machine.driver.add_queue(kCompute);
  host::GpuQueue& pixel = machine.driver.add_queue(kPixel);
  pixel.context()->targets = compute.context()->targets;
  const host::GpuSharedTarget target = compute.add_render_target(2);
  machine.session.boot();
  const host::GpuStamp first = compute.submit({.duration = soc::kMicrosecond, .target = &target});
  const host::GpuStamp last =
      pixel.submit({.duration = soc::kMicrosecond, .after = {first}, .target = &target});
  ASSERT_TRUE(machine.wait_for(last));
  machine.session.run_for(20 * soc::kMicrosecond);
  ASSERT_EQ(machine.driver.messages.size(), 1u);
  EXPECT_EQ(std::bit_cast<GpuCompletionNotification>(machine.driver.messages[0]).channels[0], 3u);
}

// The host frees the target's memory as soon as the target is in no list any more.
TEST(GpuWork, DoesNotWriteToReleasedTargets) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const host::GpuSharedTarget target = queue.add_render_target(1);
  const auto bytes = std::as_writable_bytes(std::span(target.record.record, 1));
  constexpr std::byte kFreed{0x5A};
  machine.session.boot();
  const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .target = &target});
  const std::function<void()> free_when_released = [&] {
    if (stamp.is_reached() && !target.record->is_listed)
      std::ranges::fill(bytes, kFreed);
    else
      machine.chip.core.schedule_after(50, free_when_released);
  };
  free_when_released();
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(std::ranges::count(bytes, kFreed), std::ssize(bytes));
}

TEST(GpuWork, WaitsForAWordThatTheHostWrites) {
  for (const auto& [waits_unaccepted, host_rings] : {std::pair{false, true}, {true, true}, {true, false}}) {
    SCOPED_TRACE(testing::Message() << waits_unaccepted << ", " << host_rings);
    host::GpuMachine machine;
    machine.state_area.at<GpuStateArea>().second_idle[0] = !host_rings;
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    const host::GpuStamp word{machine.pool.add<u32>(), 5, kNoGpuChannel};
    machine.session.boot();
    const host::GpuStamp stamp =
        queue.submit({.duration = soc::kMicrosecond, .after = {word}, .waits_unaccepted = waits_unaccepted});
    for (u32 value = 3; value <= 5; ++value) {
      *word.word.record = value;
      if (host_rings) machine.driver.apply_settings();
      machine.session.run_for(50 * soc::kMicrosecond);
      EXPECT_EQ(stamp.is_reached(), value == 5);
      const GpuSchedulerBlock& counts = machine.shared_table.at<GpuSharedTable>().scheduler;
      EXPECT_EQ(counts.in_flight[kCompute], value < 5 && !waits_unaccepted ? 1u : 0u);
    }
  }
}

// A stamp is reached when its word in the host's memory has at least a certain value. The host may then unmap this
// memory at once, even while the firmware checks the work that waits for the stamp.
TEST(GpuWork, StartsEvenIfTheHostUnmapsMemoryOfCompletedWork) {
  constexpr u32 kShortWork = 20;
  host::GpuMachine machine;
  host::GpuQueue &busy = machine.driver.add_queue(kCompute), &waiting = machine.driver.add_queue(kPixel);
  machine.session.boot();
  for (soc::Time delay = 0; delay < 3 * soc::kMicrosecond; delay += 100) {
    const host::GpuMachine::SharedBuffer memory = machine.allocate_shared_buffer(kGpuPageSize);
    const host::GpuStamp reached{{&memory.at<u32>(), memory.firmware_address}, 0, kNoGpuChannel};
    host::GpuStamp last = busy.submit({.duration = 50 * soc::kMicrosecond});
    last.value += kShortWork * kGpuStampStep;
    const host::GpuStamp stamp = waiting.submit({.duration = soc::kMicrosecond, .after = {last, reached}});
    for (u32 i = 0; i < kShortWork; ++i) busy.submit({.duration = 500});
    machine.session.run_for(60 * soc::kMicrosecond + delay);
    machine.send_memory_description({.address = memory.firmware_address, .pages = 1});
    ASSERT_TRUE(machine.wait_for(stamp));
  }
}

// The host adds more pieces of memory than their ring has entries. If the first piece were missing, the work would not
// wait for the word in it.
TEST(GpuWork, CanUseAllMemoryThatTheHostAddsAtOnce) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuMachine::SharedBuffer memory = machine.allocate_shared_buffer(kGpuPageSize);
  for (u32 i = 0; i < kGpuMemoryMapRingEntryCount; ++i) machine.allocate_shared_buffer(kGpuPageSize);
  const host::GpuStamp awaited{{&memory.at<u32>(), memory.firmware_address}, 1, kNoGpuChannel};
  const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .after = {awaited}});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_FALSE(stamp.is_reached());
}

// The removed queue had barriers, but no work behind them.
TEST(GpuWork, ChannelCanBeReusedAfterTheHostRemovedItsQueue) {
  constexpr u64 kRange = 1 << 20;  // ends the range from which the pool allocates
  host::GpuMachine machine;
  machine.session.boot();
  const host::GpuStamp never{machine.pool.add<u32>(), 1, kNoGpuChannel};
  machine.pool.add<u8>(kRange);
  const u64 begin = machine.next_address;
  host::GpuQueue& removed = machine.driver.add_queue(kCompute);
  machine.pool.add<u8>(kRange);
  const u64 pages = (machine.next_address - begin) / kGpuPageSize;
  removed.submit_barriers({.after = {never}});
  machine.session.run_for(100 * soc::kMicrosecond);
  machine.send_memory_description({.address = begin, .pages = static_cast<u16>(pages)});
  host::GpuQueue& next = machine.driver.add_queue_on_same_channel(removed);
  EXPECT_TRUE(machine.wait_for(next.submit({.duration = soc::kMicrosecond})));
}

// Once all stamps are reached that a queue's next work waits for, the firmware does not read their words again. So the
// work begins even if the host reuses a word for other stamps before that. This applies whether the firmware accepts
// the work before or after the stamps are reached (`waits_unaccepted`).
TEST(GpuWork, StartsEvenIfTheHostReusesMemoryOfCompletedWork) {
  for (const bool waits_unaccepted : {true, false}) {
    SCOPED_TRACE(waits_unaccepted);
    host::GpuMachine machine;
    host::GpuQueue &first = machine.driver.add_queue(kPixel), &second = machine.driver.add_queue(kCompute);
    machine.session.boot();
    const host::GpuStamp awaited = first.submit({.duration = 50 * soc::kMicrosecond});
    const host::GpuStamp busy = second.submit({.duration = soc::kMillisecond});
    const host::GpuStamp waiting = second.submit(
        {.duration = soc::kMicrosecond, .after = {awaited}, .waits_unaccepted = waits_unaccepted});
    ASSERT_TRUE(machine.wait_for(awaited));
    machine.session.run_for(100 * soc::kMicrosecond);
    *awaited.word.record = awaited.value - kGpuStampStep;
    EXPECT_TRUE(machine.wait_for(waiting));
    EXPECT_TRUE(busy.is_reached());
  }
}

TEST(GpuWork, EventsLostInAFullRingAreCounted) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kVertex);
  machine.session.boot();
  machine.driver.settings.event_classes = 1 << 5;  // reports only that the work was queued
  machine.driver.apply_settings();
  machine.session.mailbox.enable_reading(false);
  u32 submitted = 0;
  u64 seen = 0, lost = 0;
  const auto submit = [&](u32 count) {
    for (const u32 end = submitted + count; submitted < end; ++submitted) {
      const host::GpuStamp stamp = queue.submit({});
      ASSERT_TRUE(machine.wait_for(stamp));
    }
  };
  submit(kGpuEventRingEntryCount + 50);
  machine.driver.read_new_reports();
  submit(1);
  machine.driver.read_new_reports();
  for (const GpuEventRecord& event : machine.driver.events) {
    const bool reports_loss =
        static_cast<GpuEvent>(event.code_and_context & 0xFF'FFFF) == GpuEvent::kEventsLost;
    if (reports_loss)
      lost += event.arguments[0];
    else
      ++seen;
  }
  EXPECT_GT(lost, 0u);
  EXPECT_EQ(seen + lost, submitted);
}

TEST(GpuWork, IsIgnoredIfItsEntryIsInvalid) {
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
                                  {.data_master = kCompute, .context = empty, .channel = kGpuChannelCount},
                                  {.data_master = kCompute, .context = empty, .write = 1},
                                  {.data_master = kCompute, .context = endless, .write = 1}};
  for (const GpuWorkEntry& entry : entries) {
    machine.driver.push(entry, 0);
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.wait_for(stamp));
  }
}

// The third piece of work waits for the first, so the host can use the same memory for both.
TEST(GpuWork, OverlapsOnlyWithTheNextWorkOfItsQueue) {
  host::GpuMachine machine;
  host::GpuQueue& pixels = machine.driver.add_queue(kPixel, 1);
  machine.session.boot();
  pixels.submit({.duration = soc::kMillisecond, .identifier = 1});
  pixels.submit({.duration = 10 * soc::kMicrosecond, .identifier = 2});
  ASSERT_TRUE(machine.wait_for(pixels.submit({.duration = 10 * soc::kMicrosecond, .identifier = 3})));
  std::vector<u64> ended;
  for (const soc::Gpu::WorkPeriod& run : machine.gpu.runs) ended.push_back(run.identifier);
  EXPECT_EQ(ended, (std::vector<u64>{2, 1, 3}));
}

// The progress of preempted work is kept.
TEST(GpuWork, IsPreemptedByMoreUrgentWorkAndResumed) {
  for (const bool sleeps : {false, true}) {
    SCOPED_TRACE(sleeps);
    host::GpuMachine machine;
    machine.gpu.sleeps = sleeps;
    host::GpuQueue &urgent = machine.driver.add_queue(kCompute, 0),
                   &less_urgent = machine.driver.add_queue(kCompute, 2);
    machine.session.boot();
    const host::GpuStamp last = less_urgent.submit({.duration = soc::kMillisecond, .identifier = 1});
    machine.session.run_for(300 * soc::kMicrosecond);
    const host::GpuStamp first = urgent.submit({.duration = 100 * soc::kMicrosecond, .identifier = 2});
    ASSERT_TRUE(machine.wait_for(first));
    EXPECT_FALSE(last.is_reached());
    ASSERT_TRUE(machine.wait_for(last));

    const std::vector<soc::Gpu::WorkPeriod>& runs = machine.gpu.runs;
    ASSERT_EQ(runs.size(), 3u);
    EXPECT_EQ(runs[1].identifier, 2u);
    EXPECT_LT(runs[1].begin - runs[0].end, 10 * soc::kMicrosecond);
    EXPECT_EQ(runs[0].end - runs[0].begin + runs[2].end - runs[2].begin, soc::kMillisecond);
  }
}

TEST(GpuWork, WaitsForBarriersSubmittedEarlier) {
  host::GpuMachine machine;
  host::GpuQueue &first = machine.driver.add_queue(kCompute, 1),
                 &second = machine.driver.add_queue(kPixel, 1);
  machine.session.boot();
  for (const bool has_earlier_work : {false, true}) {
    SCOPED_TRACE(has_earlier_work);
    if (has_earlier_work) second.submit({.duration = 50 * soc::kMicrosecond});
    const host::GpuStamp awaited = first.submit({.duration = 300 * soc::kMicrosecond});
    const host::GpuWork work{.duration = soc::kMicrosecond, .after = {awaited}};
    second.submit_barriers(work);
    machine.session.run_for(100 * soc::kMicrosecond);
    EXPECT_FALSE(second.is_empty()) << "the firmware still has to read the barriers";
    const host::GpuStamp stamp = second.submit(work);
    machine.session.run_for(100 * soc::kMicrosecond);
    EXPECT_FALSE(stamp.is_reached());
    EXPECT_TRUE(machine.wait_for(stamp));
    EXPECT_TRUE(awaited.is_reached());
  }
}

TEST(GpuWork, WaitsForAnyNumberOfBarriers) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const auto word = machine.pool.add<u32>();
  const auto barrier = machine.pool.add<GpuBarrier>();
  machine.session.boot();
  *barrier.record = {
      .kind = kBarrier, .word = word, .value = 5, .channel = kNoGpuChannel, .stamp = kGpuStampStep};
  for (u32 i = 0; i < 256; ++i) queue.submit_command(barrier.address);
  const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_FALSE(stamp.is_reached());
  *word.record = 5;
  machine.driver.apply_settings();
  EXPECT_TRUE(machine.wait_for(stamp));
}

TEST(GpuWork, CanUseAChannelThatAnotherContextJustReleased) {
  host::GpuMachine machine;
  std::vector<host::GpuQueue*> contexts{&machine.driver.add_queue(kCompute)};
  machine.session.boot();
  for (u32 i = 0; i < 40; ++i) {
    ASSERT_TRUE(machine.wait_for(contexts.back()->submit({.duration = 1 + i * 200})));
    contexts.push_back(&machine.driver.add_queue_on_same_channel(*contexts.back()));
  }
  host::GpuQueue& last = machine.driver.add_queue_on_same_channel(*contexts.back());
  const host::GpuStamp before = contexts.back()->submit({.duration = 500 * soc::kMicrosecond}),
                       behind = last.submit({.duration = soc::kMicrosecond});
  EXPECT_TRUE(machine.wait_for(behind));
  EXPECT_TRUE(before.is_reached()) << "it has the channel until its work is done";
}

TEST(GpuWork, QueueCanMoveToAnotherChannelAfterItsLastStamp) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp last = queue.submit({.duration = soc::kMicrosecond});
  // The steps are short, so that the host sees the stamp before the firmware releases the channel.
  constexpr soc::Time kStep = 100;
  for (soc::Time time = 0; time < soc::kMillisecond && !last.is_reached(); time += kStep)
    machine.session.run_for(kStep);
  ASSERT_EQ(+queue.context()->channel, queue.channel);
  queue.channel = 5;
  const host::GpuStamp next = queue.submit({.duration = 100 * soc::kMicrosecond});
  machine.session.run_for(50 * soc::kMicrosecond);
  EXPECT_EQ(+queue.context()->channel, queue.channel);
  EXPECT_FALSE(queue.is_empty()) << "the host would reuse the memory of running work";
  EXPECT_TRUE(machine.wait_for(next));
}

TEST(GpuWork, WaitsForItsBarriersEvenIfAnotherQueueRunsInBetween) {
  host::GpuMachine machine;
  host::GpuQueue &slow = machine.driver.add_queue(kCompute), &queue = machine.driver.add_queue(kPixel),
                 &other = machine.driver.add_queue_on_same_channel(queue);
  machine.session.boot();
  const host::GpuStamp awaited = slow.submit({.duration = soc::kMillisecond});
  const host::GpuWork work{.duration = soc::kMicrosecond, .after = {awaited}};
  queue.submit_barriers(work);
  machine.session.run_for(50 * soc::kMicrosecond);
  EXPECT_TRUE(machine.wait_for(other.submit({.duration = soc::kMicrosecond})));
  EXPECT_TRUE(machine.wait_for(queue.submit(work)));
  EXPECT_TRUE(awaited.is_reached());
}

TEST(GpuWork, UnknownCommandIsRemovedEvenIfItIsTheLastInItsQueue) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const auto unknown = machine.pool.add<u64>(4);
  *unknown.record = 9;
  machine.session.boot();
  for (const bool has_work : {false, true}) {
    SCOPED_TRACE(has_work);
    if (has_work) queue.submit({.duration = 50 * soc::kMicrosecond});
    queue.submit_command(unknown.address);
    EXPECT_TRUE(machine.session.run_until([&] { return queue.is_empty(); }));
  }
}

// The GPU's registers with the times are not in the order of the data masters' numbers: those of pixel work come first.
TEST(GpuWork, PixelWorkReportsItsOwnStartAndEndTimes) {
  host::GpuMachine machine;
  host::GpuQueue& pixels = machine.driver.add_queue(kPixel);
  machine.session.boot();
  machine.driver.settings.event_classes = 1;
  machine.driver.apply_settings();
  const host::GpuStamp stamp = pixels.submit({.duration = 100 * soc::kMicrosecond});
  ASSERT_TRUE(machine.wait_for(stamp));
  machine.driver.read_new_reports();
  const auto times = std::ranges::find(machine.driver.events, 0x2Bu, [](const GpuEventRecord& event) {
    return event.code_and_context & 0xFF'FFFF;
  });
  ASSERT_NE(times, machine.driver.events.end());
  EXPECT_EQ(times->arguments[2], machine.gpu.get(0x10850, 8));
  EXPECT_EQ(times->arguments[3] - times->arguments[2], 2400u);
}

// The firmware reports times in the host's time, for which it adds an offset to its own time. The host occasionally
// corrects this offset.
TEST(GpuWork, ReportedTimesUseTheHostsLatestClockOffset) {
  host::GpuMachine machine;
  machine.enable_power_control();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  for (const u64 offset : {u64{0}, u64{7'000'000'000}}) {
    machine.configuration->time_offset = offset;
    machine.session.run_for(100 * soc::kMillisecond);  // the GPU is switched off meanwhile
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});
    ASSERT_TRUE(machine.wait_for(stamp));
    EXPECT_EQ(queue.times_of(stamp).begin, machine.gpu.runs.back().begin * 24 / soc::kMicrosecond + offset);
  }
}
}  // namespace
