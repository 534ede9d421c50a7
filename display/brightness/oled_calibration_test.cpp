#include "display/brightness/oled_calibration.h"

#include <gtest/gtest.h>

#include <vector>

#include "display/brightness/built_in_calibration.h"
#include "display/brightness/white_points.h"

namespace {
constexpr OledCalibration kPanel = kBuiltInCalibration;

TEST(OledCalibration, ConvertsNitsToPanelValues) {
  const struct {
    float nits;
    u32 dbv;
  } cases[] = {{0, 0}, {1, 77}, {100, 299}, {500, 621}, {1000, 851}, {1200, 851}, {1e9f, 851}, {-1, 0}};
  for (const auto& [nits, dbv] : cases) EXPECT_EQ(kPanel.to_dbv(nits), dbv) << nits;
}

TEST(OledCalibration, ConvertsPanelValuesToNits) {
  const struct {
    u32 dbv;
    float nits;
  } cases[] = {{0, 5}, {100, 9}, {621, 499.98f}, {851, 1000}, {1023, 1000}};
  for (const auto& [dbv, nits] : cases) EXPECT_NEAR(kPanel.to_nits(dbv), nits, 0.01f) << dbv;
  // Converting a value to nits and back must return the same value.
  for (u32 dbv = kPanel.dbv_min + 1; dbv <= kPanel.dbv_max; ++dbv) {
    ASSERT_EQ(kPanel.to_dbv(kPanel.to_nits(dbv)), dbv);
  }
}

TEST(OledCalibration, LimitsBrightWhitePictures) {
  const struct {
    u32 dbv;
    float level;
    u32 limited;
  } cases[] = {{851, 1, 708}, {851, 0.5f, 851}, {851, 0, 851}, {299, 1, 299}, {77, 1, 77}};
  for (const auto& [dbv, level, limited] : cases)
    EXPECT_EQ(kPanel.limit_peak_brightness(dbv, level).dbv, limited) << dbv;
}

TEST(OledCalibration, IsInvalidWithoutGamma) {
  constexpr OledCalibration kNone{};
  EXPECT_EQ(kNone.to_dbv(100), kNoDBV);
  EXPECT_EQ(kNone.to_nits(100), -1);
}

std::vector<std::byte> big_endian(std::initializer_list<u32> words) {
  std::vector<std::byte> bytes;
  for (const u32 word : words)
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(std::byte(word >> shift));
  return bytes;
}

TEST(MeasuredBrightness, AcceptsFactoryRecordsWithoutTheLowestBrightness) {
  constexpr u32 kOne = 0x10000;
  auto record = big_endian({0x0203, 900 * kOne, 800 * kOne, 500 * kOne, 600 * kOne, 3 * kOne, 60 * kOne});
  const auto measured = read_measured_brightness(record);
  ASSERT_TRUE(measured);
  EXPECT_EQ(measured->max_nits, s32(900 * kOne));
  EXPECT_EQ(measured->min_nits, s32(3 * kOne));
  EXPECT_EQ(measured->dbv_max, 800u);
  record.resize(12);
  EXPECT_EQ(read_measured_brightness(record)->min_nits, s32(900 * kOne));
  record.resize(8);
  EXPECT_FALSE(read_measured_brightness(record));
  EXPECT_FALSE(read_measured_brightness({}));
  for (const int erased : {0, 0xFF}) {
    EXPECT_FALSE(read_measured_brightness(std::vector(92, std::byte(erased))));
  }
}

TEST(WhitePoints, BrightnessOfEntriesIsConvertedToNits) {
  std::vector<u32> table = {kWhitePointsByDbv, 3 << 16, 1, 2, 3, 851u << 16, 4, 5, 6};
  EXPECT_TRUE(convert_white_points(kWhitePointsByDbv, table, &kPanel));
  EXPECT_EQ(table, (std::vector<u32>{kWhitePointsByNits, 5 << 16, 1, 2, 3, 1000u << 16, 4, 5, 6}));
  const std::vector<u32> converted = table;
  EXPECT_TRUE(convert_white_points(kWhitePointsByNits, table, &kPanel));
  EXPECT_EQ(table, converted);
  EXPECT_FALSE(convert_white_points(2, table, &kPanel));
  EXPECT_TRUE(convert_white_points(kWhitePointsByDbv, table, nullptr));
  EXPECT_EQ(table[1], u32(-65536));
}
}  // namespace
