#include "sense/platform/interfaces/properties.h"

#include <gtest/gtest.h>

#include <algorithm>

// A refused calibration must neither replace the previous one nor count as received.
TEST(HidProperties, AcceptOnlyValidCalibrations) {
  constexpr u16 kId = 0x8003;
  constexpr u32 kBit = 1 << 3;
  constexpr u8 kMagic = 0xA5, kSize = 8;
  const struct {
    const char* what;
    bool is_valid;
    u8 bytes[kSize];  // magic, version, size in two bytes, and data
  } kCases[] = {
      {"the oldest version", true, {kMagic, 2, kSize, 0, 1}},
      {"the latest version", true, {kMagic, 4, kSize, 0, 2}},
      {"a version that is too old", false, {kMagic, 1, kSize, 0, 3}},
      {"a version that is too new", false, {kMagic, 5, kSize, 0, 4}},
      {"a wrong magic number", false, {kMagic + 1, 2, kSize, 0, 5}},
      {"a wrong size", false, {kMagic, 2, kSize, 1, 6}},
  };
  for (const auto& [what, is_valid, bytes] : kCases) {
    SCOPED_TRACE(what);
    u8 stored_report[kSize] = {};
    const HidProperty rows[] = {calibration(kId, "cal", stored_report, 2, 4)};
    HidPropertyStatus status;
    EXPECT_EQ((HidProperties{rows, &status}.set(kId, bytes)), is_valid ? IoStatus::ok : IoStatus::error);
    EXPECT_EQ(std::ranges::equal(stored_report, bytes), is_valid);
    EXPECT_EQ(status.requested, ~kBit);
    EXPECT_EQ(status.invalid, is_valid ? ~kBit : ~0u);
    EXPECT_EQ(status.pending, is_valid ? ~kBit : ~0u);
    EXPECT_EQ(status.missing, ~0u);
  }
}
