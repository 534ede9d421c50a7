#include "display/pipeline/pipe/clocks.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
TEST(PipeClocks, LimitTheWidthOfVideosThatAreScaledDown) {
  const struct {
    const char* name;
    u64 minimum, pipe, video;
    u32 widest, ratio;
  } cases[] = {{"four times as fast", 400'000'000, 0, 100'000'000, 3200, 4 << 16},
               {"as fast as it may be", 0, 6, 4, 1200, 3 << 15},
               {"the minimum is too slow", 50'000'000, 200'000'000, 100'000'000, 1600, 2 << 16},
               {"so is the pipe", 50'000'000, 80'000'000, 100'000'000, 576, 0},
               {"nothing is known", 0, 0, 0, 576, 0}};
  for (const auto& [name, minimum, clock, video, widest, ratio] : cases) {
    SCOPED_TRACE(name);
    NativePipe pipe;
    pipe.width = 400;
    pipe.frequencies["minimum-frequency"] = minimum;
    pipe.clocks[0] = clock;
    pipe.clocks[1] = video;
    GXV::PipeClocks clocks(pipe);
    clocks.updateFrequencies();
    EXPECT_EQ(clocks.max_downscaled_width(), widest);
    EXPECT_EQ(pipe.properties.get(GXV::RuntimeProperty::clockRatio), ratio);
    EXPECT_EQ(pipe.published["MaxVideoSrcDownscalingWidth"], widest);
  }
}

TEST(PipeClocks, CalculateTheVideoClockFromAnExternalDisplaysTiming) {
  NativePipe pipe;
  pipe.is_external_link = true;
  pipe.clocks[0] = 100'000'000;
  GXV::PipeClocks clocks(pipe);
  clocks.updateFrequencies();
  EXPECT_EQ(clocks.video_clock(), 0u);
  const GXV::PipeClocks::Timing timing{60 << 16, 640, 480};
  clocks.updateFrequencies(&timing);
  EXPECT_EQ(clocks.video_clock(), 640u * 480 * 60 / 2);
}
}  // namespace
