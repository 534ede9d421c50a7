#include "display/expert/eeprom.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {
std::vector<std::byte> record(u8 version, u8 panel_kind, std::size_t size = 66) {
  std::vector<std::byte> bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = std::byte(i);
  for (std::size_t i = 0; i < 4; ++i) bytes[i] = std::byte{};
  bytes[3] = std::byte{version};
  bytes[5] = std::byte{panel_kind};
  return bytes;
}

struct Fields {
  explicit Fields(std::span<const std::byte> record) {
    is_whole = for_each_eeprom_field(record, [&](const char* key, std::span<const std::byte> value) {
      keys +=
          std::string(key) + "@" + std::to_string(int(value[0])) + "+" + std::to_string(value.size()) + " ";
      return true;
    });
  }
  std::string keys;
  bool is_whole;
};

TEST(Eeprom, ReadsTheFieldsDefinedForTheVersionAndPanel) {
  const std::string common =
      "luminance-ratio@8+4 vbatt-current@12+4 first-frame-response@20+4 llc-red@24+4 llc-green@28+4 "
      "llc-blue@32+4 ";
  const std::string tembrel =
      "tembrel-tc-red@36+1 tembrel-tc-green@37+1 tembrel-tc-blue@38+1 tembrel-sf-red@39+1 "
      "tembrel-sf-green@40+1 tembrel-sf-blue@41+1 ";
  const std::string second = "apt-version-control@42+8 dcvrr-a@50+4 dcvrr-b@54+4 dcvrr-c@58+4 dcvrr-d@62+4 ";
  EXPECT_EQ(Fields(record(1, 0x62)).keys, common);
  EXPECT_EQ(Fields(record(1, 0x61)).keys, common + tembrel);
  EXPECT_EQ(Fields(record(2, 0x60)).keys, second + common + tembrel);
}

TEST(Eeprom, ReadingFailsIfTheRecordIsTruncated) {
  const auto whole = record(1, 0x60);
  for (std::size_t size = 0; size <= whole.size(); ++size)
    EXPECT_EQ(Fields(std::span(whole).first(size)).is_whole, size >= 42) << size;
  EXPECT_EQ(eeprom_version(std::span(whole).first(3)), 0u);
}
}  // namespace
