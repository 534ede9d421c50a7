// needs: images/tests/services/activity
#include <gtest/gtest.h>

#include "kernel/protocol/pulvo_words.h"
#include "tests/services/activity_machine.h"

namespace {
u32 thread(host::Session& session, std::string_view name) {
  return session.request_crash_log()->thread(name)->id;
}

std::vector<Interval> masked(const std::vector<host::TraceRecord>& trace) {
  std::vector<Interval> intervals;
  u64 start = 0;
  for (const auto& record : trace) {
    if (record.kind == host::TraceRecord::interrupts_masked) start = record.time;
    if (record.kind == host::TraceRecord::interrupts_unmasked) intervals.push_back({start, record.time, 0});
  }
  return intervals;
}

// Returns whether the context ran at that time. At the boundary between two intervals, this is true for both contexts.
bool holds(const std::vector<Interval>& intervals, u64 time, u32 context) {
  return std::ranges::any_of(intervals, [&](const Interval& interval) {
    return interval.context == context && interval.start <= time && time <= interval.end;
  });
}

TEST(Trace, ShowsWhenEachContextRan) {
  ActivityMachine machine;
  machine.session.boot();
  machine.session.run_for(10 * soc::kMillisecond);
  const u32 main = thread(machine.session, "main"), worker = thread(machine.session, "worker bee");
  const auto trace = machine.trace();
  const auto ran = contexts(trace), without_interrupts = masked(trace);
  for (std::size_t i = 1; i < ran.size(); ++i) ASSERT_EQ(ran[i].start, ran[i - 1].end) << i;
  u32 checked = 0;
  for (const auto& word : machine.chip.probe.words) {
    const u64 time = ticks(word.time);
    if (time >= ran.back().end) continue;
    ++checked;
    switch (word.offset) {
      case kMainThread: EXPECT_TRUE(holds(ran, time, main)) << time; break;
      case kWorker: EXPECT_TRUE(holds(ran, time, worker)) << time; break;
      case kMasked: EXPECT_TRUE(holds(without_interrupts, time, 0)) << time; break;
      case kHandler: EXPECT_TRUE(holds(ran, time, kInterruptContext)) << time; break;
    }
  }
  EXPECT_GT(checked, 100u);
}
}  // namespace
