#include "display/surfaces/pixel_format.h"

#include <gtest/gtest.h>

namespace {
using namespace GXV;

u32 base_of(u32 code) {
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(code);
  return format ? format->code : 0;
}

TEST(PixelFormat, RecognizesAlternativeCodes) {
  for (const u32 code : {'BGRA', '&BGA', '-BGA', '/BGA', '|BGA'}) EXPECT_EQ(base_of(code), u32{'BGRA'});
  const struct {
    u32 code, base;
  } cases[] = {{'#BGA', 0},      {'&8v0', '420v'}, {'#8v0', '420v'}, {'-xv0', 'p420'}, {'[xv0', 'x420'},
               {']xv0', 'x420'}, {'[tf0', 'tf20'}, {']tf0', 0},      {'&sf0', 0},      {'&L12', 0}};
  for (const auto& [code, base] : cases) EXPECT_EQ(base_of(code), base) << std::hex << code;
}

TEST(PixelFormat, ReportsWhichFormatsHaveAlpha) {
  for (const u32 code : {'BGRA', 'v0a8', 'l20v', 'RGhA', 'b3a8'})
    EXPECT_TRUE(hasAlpha(getPixelFormatDescriptor(code)));
  for (const u32 code : {'420v', 'w30r', 'L565', 'none'})
    EXPECT_FALSE(hasAlpha(getPixelFormatDescriptor(code)));
}

TEST(PixelFormat, AcceptsHalfFloatsOnlyWithALinearTransferFunction) {
  HostSurface surface{.format = 'RGhA'};
  EXPECT_FALSE(isSurfaceFormatSupported(&surface));
  surface.transfer_function = 13;
  EXPECT_TRUE(isSurfaceFormatSupported(&surface));
  EXPECT_FALSE(isSurfaceFormatSupported(nullptr));
}
}  // namespace
