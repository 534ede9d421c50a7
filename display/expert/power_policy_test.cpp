#include "display/expert/power_policy.h"

#include <gtest/gtest.h>

namespace {
TEST(PowerPolicy, SleepsUnlessTheTimerExpiresSoon) {
  const PowerPolicy policy{.sleep_threshold = 1'000'000, .gate_threshold = 100'000};
  constexpr u64 kNow = 5'000'000;
  const struct {
    u64 deadline;
    u32 mode;
  } cases[] = {{0, 4},
               {kNow, 4},
               {kNow + 1, 2},
               {kNow + 99'999, 2},
               {kNow + 100'000, 1},
               {kNow + 500'000, 1},
               {kNow + 999'999, 1},
               {kNow + 1'000'000, 4}};
  for (const auto& [deadline, mode] : cases) EXPECT_EQ(policy.idle_mode(deadline, kNow), mode) << deadline;
}
}  // namespace
