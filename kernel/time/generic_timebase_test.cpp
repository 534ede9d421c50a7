#include "kernel/time/generic_timebase.h"

#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/image/patches.h"
#include "kernel/time/timer.h"

static u64 counter, reading_takes;
u64 read_counter() { return counter += reading_takes; }
u32 read_counter_frequency() { return 24'000'000; }
Patch<u64> __ksq_patch__ksq_dev_timebase_offset{.value = 1000};

TEST(Timebase, ContinuesFromTheTimeThatWasSet) {
  Timebase timebase;
  const auto control = [&](u32 selector) { return _ksq_dev_control(&timebase, selector); };
  const auto ticks = [&] { return Timebase::Methods::now(&timebase); };
  counter = 240;
  EXPECT_EQ(control(KSQ_DEV_INIT), KSQ_ST_OK);
  EXPECT_EQ(ticks(), 1240u);

  EXPECT_EQ(Timebase::Methods::set_time(&timebase, u64{100} << 32), KSQ_ST_OK);
  counter += 24;
  EXPECT_EQ(ticks(), (u64{100} << 32) + 24);
  EXPECT_EQ(control(KSQ_DEV_INIT), KSQ_ST_OK);
  EXPECT_EQ(ticks(), (u64{100} << 32) + 24) << "a restart keeps the time that was set";

  EXPECT_EQ(control(KSQ_DEV_IDLE), KSQ_ST_OK);
  counter = 7;
  EXPECT_EQ(control(KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(ticks(), (u64{100} << 32) + 24);

  EXPECT_EQ(control(KSQ_DEV_RESET), KSQ_ST_OK);
  EXPECT_EQ(ticks(), counter);
  EXPECT_EQ(control(99), KSQ_ST_NOT_SUPPORTED);
}

TEST(Timebase, DelaysForAtLeastTheGivenTime) {
  EXPECT_EQ(_ksq_dev_control(&KSQ_DEV_TIMEBASE, KSQ_DEV_INIT), KSQ_ST_OK);
  reading_takes = 24;
  const u64 start = counter;
  _ksq_delay_ticks(0);
  _ksq_delay_ticks(-1);
  EXPECT_EQ(counter, start);
  _ksq_delay_ticks(5);
  EXPECT_EQ(counter, start + 24 * (1 + 6));
}
