#include "sense/merva/device/frame_queue.h"

#include <gtest/gtest.h>

#include "kernel/native/processor.h"
#include "sense/merva/device/counters.h"

// Clearing the counters does not reset the queue's high-water mark, so that only longer queues count afterwards.
TEST(MervaFrameQueue, ReportsGrowthOnlyAboveItsPreviousMaximumLength) {
  native_start_threads();
  ASSERT_TRUE(merva_start_frame_queue());
  const auto growth_after = [](u32 frames) {
    merva_counters_clear();
    constexpr merva_frame kFrame{};
    for (u32 i = 0; i < frames; ++i) merva_frame_enqueue(&kFrame, 1);
    merva_queue_drain();
    return merva_statistics.queue_growth;
  };
  EXPECT_EQ(growth_after(3), 3u);
  EXPECT_EQ(growth_after(3), 0u);
  EXPECT_EQ(growth_after(5), 2u);
}
