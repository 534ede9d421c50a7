// needs: hub/native
#include "hub/framework/power/state_time.h"

#include <gtest/gtest.h>

#include "common/durations.h"
#include "kernel/native/clock.h"

namespace {
TEST(StateTime, TotalTimeWrapsAt32BitsOnlyIfConfigured) {
  constexpr u64 kTicks = 24;
  for (const bool wraps : {false, true}) {
    HMXStateTime times(wraps);
    _hmx_state_time_reset(times);
    for (int day = 0; day < 3; ++day)
      for (const u32 state : {1, 0}) {
        _hmx_state_time_accumulate(times, state);
        native_ticks += (state ? 8 : 16) * kHour * kTicks;
      }
    const auto [on, entries] = times.read(1);
    EXPECT_EQ(on, wraps ? static_cast<u32>(24 * kHour) : 24 * kHour);
    EXPECT_EQ(entries, 3u);
  }
}
}  // namespace
