// needs: images/benchmark
// Limits for the number of instructions that the kernel's operations take.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/benchmark.h"

namespace {
struct Limit {
  const char* name;
  soc::Time instructions;
};
constexpr soc::Time kHeading = 0;
constexpr Limit kLimits[] = {
    // The entries are in the order of the benchmark's measurements.
    {"to main", 10'000},
    {"to its first word for the host", 50'000},
    {"until both sides are on", 160'000},
    {"from a word of the host's to the answer", 1000},
    {"signal a semaphore that nobody waits on", 20},
    {"take a signalled semaphore", 15},
    {"lock a free kernel lock", 30},
    {"unlock it", 40},
    {"arm a timer call", 41},
    {"cancel it", 50},
    {"yield to a thread of the same priority", 90},
    {"wake a higher thread with a semaphore, until it waits again", 250},
    {"a queue's entry reaches the higher thread that waits for it", 130},
    {"an interrupt wakes a higher thread", 200},
    {"log a line with two numbers", 1300},
    {"allocate 64 bytes behind 100 blocks", 120},
    {"free them", 40},
    {"allocate 64 bytes among 50 blocks", 120},
    {"free them", 41},
    // The slowest rounds of these two depend on the order of the free blocks, which any other allocation can change.
    {"allocate 64 bytes while 50 blocks come and go", 180},
    {"free them", 210},
    {"an interrupt wakes the idle core, a thread runs, the core idles again", 650},
    {"With time accounting", kHeading},
    {"yield to a thread of the same priority", 101},
    {"an interrupt wakes a higher thread", 280},
};

TEST(Speed, InstructionCountsStayWithinTheirLimits) {
  const std::vector<soc::Timing> timings = host::run_benchmark("benchmark");
  auto timing = timings.begin();
  for (const auto& [name, limit] : kLimits) {
    timing = std::ranges::find(timing, timings.end(), name, &soc::Timing::name);
    ASSERT_NE(timing, timings.end()) << name;
    ASSERT_EQ(timing->rounds.empty(), limit == kHeading) << name;
    if (limit != kHeading) {
      EXPECT_LE(std::ranges::max(timing->rounds), limit) << name;
    }
    ++timing;
  }
}
}  // namespace
