#include "display/blocks/statistics/histogram.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
constexpr u32 kControl = 0x84004, kPixelShare = 0x84A6C, kGreenBins = 0x86400;

TEST(PictureHistogram, IsEnabledWhileItIsNeeded) {
  NativePipe pipe;
  pipe.width = pipe.height = 360;
  GXV::UPBlock_CDFD_v1 block(pipe);
  block.did_boot();
  block.did_power_on();
  GXV::ActiveRegion region{.request = *make<GXV::SwapRequest>(), .requested = {}, .alignment_shift = 3};
  const struct {
    bool is_requested;
    u32 tap_point, control;
  } steps[] = {{false, 1, 0},   {true, 1, 0x12},  {true, 0, 2},
               {true, 2, 0x12}, {false, 2, 0x10}, {false, 0, 0}};
  for (const auto& [is_requested, tap_point, control] : steps) {
    block.request_histogram(is_requested);
    EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::statsTapPoint, tap_point), GXV_OK);
    ASSERT_EQ(block.program_frame({}, false), GXV_OK);
    EXPECT_EQ(pipe.registers.get(kControl), control);
    region.alignment_shift = 3;
    EXPECT_TRUE(block.is_ready(region));
    EXPECT_EQ(region.alignment_shift, is_requested ? 6u : 3u);
  }
  EXPECT_EQ(pipe.registers.get(kPixelShare), 690u);

  block.request_histogram(true);
  block.configure_hw();
  // The next frame writes the settings again, because an earlier frame that is still waiting may contain the old ones.
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kControl), 2u);

  pipe.registers.set(kPixelShare, 0);  // the registers lose their values while the display is off
  block.did_power_on();
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kPixelShare), 690u);

  pipe.registers.set(kGreenBins + 4 * 7, 0xFF00'0005);
  const auto histogram = std::make_unique<GXV::PictureHistogram>();
  block.get_histogram(*histogram);
  EXPECT_EQ(histogram->bins[7][1], 5u);
  EXPECT_TRUE(histogram->is_before_panel);
}

// Reading a register is slow, so only the necessary ones are read.
TEST(PictureHistogram, ReadsNoBinsAboveTheBrightestPixel) {
  constexpr u32 kRedBins = 0x86000, kBlueBins = 0x86800, kAbove = 100;
  NativePipe pipe;
  pipe.width = pipe.height = 10;
  GXV::UPBlock_CDFD_v1 block(pipe);
  std::array<u32, GXV::PictureHistogram::kBinCount> light;
  for (u32 i = 0; i < light.size(); ++i) light[i] = 1000 * i;
  pipe.registers.set(kRedBins, 0xFF00'0000 + 100);
  pipe.registers.set(kGreenBins + 4 * 2, 99);
  pipe.registers.set(kGreenBins + 4 * 21, 1);
  pipe.registers.set(kBlueBins + 4 * 20, 100);
  pipe.registers.set(kRedBins + 4 * kAbove, 1);  // not read, as all pixels are in the bins before it
  EXPECT_EQ(block.weighted_sums(light), (std::array<u64, 3>{0, 99 * 2000 + 21000, 100 * 20000}));

  pipe.registers.set(kRedBins, 99);  // one red pixel is missing, so reading continues up to bin `kAbove`
  EXPECT_EQ(block.weighted_sums(light)[0], 1000 * kAbove);
}
}  // namespace
