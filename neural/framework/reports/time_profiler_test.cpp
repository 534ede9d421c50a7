#include "neural/framework/reports/time_profiler.h"

#include <gtest/gtest.h>

#include "neural/framework/objects/test_text.h"
#include "neural/framework/tasks/native/test_tasks.h"

namespace {
u64 now;

struct TimeProfiler : TaskTest {
  ~TimeProfiler() override { now = 0; }
  std::string report() {
    std::string text = capture_text([&](PrintFunction out) { profiler.Info(out); });
    return text.substr(text.find("  Profiling"));
  }
  CTimeProfiler profiler{"TimeProfiler",
                         nullptr,
                         4,
                         [] { return now; },
                         [] { return 10u; },
                         [](u32 ticks) { return ticks / 10; }};
};

TEST_F(TimeProfiler, ReportsOnlyTheLatestPointsWhenItsBufferIsFull) {
  profiler.Profiling("too early", 5);
  profiler.ProfilingBegin();
  EXPECT_EQ(report(), "  Profiling: start #0 (0) end #0 (0)\n");
  for (const u32 time : {10, 20, 30, 40, 50}) profiler.Profiling("x", time);
  now = 60;
  profiler.ProfilingEnd();
  profiler.Profiling("too late", 70);
  EXPECT_EQ(report(),
            "  Profiling: start #2 (0x1e) end #1 (0x3c)\n"
            "EVT#2: x @ 0x1e, (3.000000), diff: 0 us, delta: 1 us\n"
            "EVT#3: x @ 0x28, (4.000000), diff: 1 us, delta: 1 us\n"
            "EVT#0: x @ 0x32, (5.000000), diff: 2 us, delta: 1 us\n");
}

TEST_F(TimeProfiler, MeasuresIntervalsAcrossCounterWraparound) {
  now = 0xFFFF'FFC0;
  profiler.ProfilingBegin();
  profiler.Profiling(std::string(70, 'n').c_str(), 5);
  EXPECT_EQ(report(), "  Profiling: start #0 (0xffffffc0) end #1 (0)\nEVT#0: " + std::string(63, 'n') +
                          " @ 0x5, (0.500000), diff: 6 us, delta: 0 us\n");
}
}  // namespace
