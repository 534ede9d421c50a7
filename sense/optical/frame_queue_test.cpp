#include "sense/optical/frame_queue.h"

#include <gtest/gtest.h>

#include "sense/accelerometer/samples.h"
#include "sense/optical/frame.h"

// The frames are later than all samples of the accelerometer.
TEST(FrameQueue, FramesWaitForMotionUntilTheQueueIsFull) {
  constexpr u32 kCapacity = 40;
  struct Frame {
    FrameSection sample_section;
  };
  accel_sample sample{.time = 1, .flags = accel_sample::kValid};
  accel_store_sample(sample);
  FrameQueue<Frame, kCapacity> queue;
  u32 released = 0;
  for (u32 time = 2; time < 2 + 2 * kCapacity; ++time) {
    queue.next().sample_section.time = time;
    queue.add();
    queue.release(true, true, [&](const Frame& frame, const MotionSample& motion) {
      EXPECT_EQ(+frame.sample_section.time, 2 + released++);
      EXPECT_EQ(+motion.status, kMotionMissing);
    });
    EXPECT_EQ(released, time < 1 + kCapacity ? 0 : time - kCapacity);
  }
  EXPECT_EQ(queue.statistics.max_waiting, kCapacity);
  EXPECT_EQ(queue.statistics.late_motion, released);
  EXPECT_EQ(queue.statistics.dropped, 0u);
}
