#include "display/video/chromaticity.h"

#include <gtest/gtest.h>

namespace {
Ref<ZLKDictionary> place(double x, double y) {
  const auto point = ZLKDictionary::create();
  point->setObject("X", ZLKNumber::withNumber(static_cast<u32>(x * 65536)));
  point->setObject("Y", ZLKNumber::withNumber(static_cast<u32>(y * 65536)));
  return point;
}

TEST(Chromaticity, IsOnlyReadIfAllPrimariesAreReported) {
  const auto attributes = ZLKDictionary::create(), colours = ZLKDictionary::create();
  attributes->setObject("Chromaticity", colours);
  attributes->setObject("DefaultWhitePoint", place(0.3125, 0.328125));
  colours->setObject("Red", place(0.6875, 0.3125));
  colours->setObject("Green", place(0.25, 0.6875));
  EXPECT_FALSE(read_primaries(*attributes, false));
  colours->setObject("Blue", place(0.15625, 0.0625));
  const auto found = read_primaries(*attributes, false);
  ASSERT_TRUE(found);
  EXPECT_EQ(found->colours, (std::array{0.6875f, 0.3125f, 0.25f, 0.6875f, 0.15625f, 0.0625f}));
  EXPECT_EQ(found->white, (std::array{0.3125f, 0.328125f}));
  EXPECT_FALSE(read_primaries(*attributes, true));
}
}  // namespace
