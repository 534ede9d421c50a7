#include "display/platform/boot_args.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>

namespace {
constexpr u64 kUntouched = 0xA5A5'A5A5'A5A5'A5A5;

void load(const std::string& text) { load_boot_args(text.c_str(), text.size() + 1); }

TEST(BootArgs, ParseAllNumberFormats) {
  struct {
    const char* text;
    u64 value;
  } const cases[] = {
      {"x=0", 0},
      {"x=1234567890123", 1234567890123},
      {"x=0x1F", 0x1F},
      {"x=0xaBcDeF", 0xABCDEF},
      {"x=0b101", 5},
      {"x=017", 15},
      {"x=2K", 2048},
      {"x=3m", 3 << 20},
      {"x=8G", u64{8} << 30},
      {"x=0x10k", 0x4000},
      {"x=-1", ~u64{0}},
      {"x=-2K", u64{0} - 2048},
      {"x=0x10 x=3", 3},
      {" \t x=1  y=2\tz=3 ", 1},
      {"xx=1 ax=2 -x x x=7 x", 7},
  };
  for (const auto& [text, expected] : cases) {
    SCOPED_TRACE(text);
    load(std::string(text) + " some=more");
    u64 value = kUntouched;
    EXPECT_TRUE(parse_boot_arg("x", &value, sizeof value));
    EXPECT_EQ(value, expected);
  }
}

TEST(BootArgs, TreatInvalidNumbersAsText) {
  for (const char* text : {"12q", "0x", "0xg", "09", "0b2", "1kk", "-", "", "=5", "-0x-1", "1.5"}) {
    SCOPED_TRACE(text);
    load("many=others x=" + std::string(text) + "\t");
    char value[8] = "unset";
    EXPECT_TRUE(parse_boot_arg("x", value, sizeof value));
    EXPECT_STREQ(value, text);
  }
}

TEST(BootArgs, ParserDoesNotWriteBeyondTheCallersBuffer) {
  load("number=-1 text=abcdefghijklmnopqrstuvwxyz _name=abcdefghijklmnopqrstuvwxyz -flag");
  struct {
    const char* name;
    int size, written;
  } const cases[] = {{"number", 0, 0}, {"number", 1, 1}, {"number", 2, 2},  {"number", 3, 3},
                     {"number", 4, 4}, {"number", 7, 4}, {"number", 8, 8},  {"number", 16, 4},
                     {"text", 0, 0},   {"text", 1, 1},   {"text", 5, 5},    {"text", 30, 27},
                     {"_name", 0, 0},  {"_name", 5, 5},  {"_name", 30, 17}, {"-flag", 0, 0},
                     {"-flag", 4, 4}};
  for (const auto& [name, size, written] : cases) {
    SCOPED_TRACE(std::string(name) + " of " + std::to_string(size));
    std::array<u8, 40> out, untouched;
    untouched.fill(0xA5);
    out = untouched;
    EXPECT_TRUE(parse_boot_arg(name, out.data(), size));
    EXPECT_TRUE(std::equal(out.begin() + written, out.end(), untouched.begin()));
    EXPECT_TRUE(written == 0 || out[written - 1] != 0xA5);
  }
}

TEST(BootArgs, DistinguishFlagsAndValues) {
  load("-v w=1 -z=5 plain");
  u64 value = kUntouched;
  EXPECT_TRUE(parse_boot_arg("-v", &value, 8));
  EXPECT_EQ(value, 1u);
  EXPECT_TRUE(parse_boot_arg("-z", &value, 8));
  EXPECT_EQ(value, 1u);
  for (const char* name : {"v", "-w", "plain", "z", "", "-"})
    EXPECT_FALSE(parse_boot_arg(name, &value, 8)) << name;
}

TEST(BootArgs, UseTheFirstValueIfAnUnderscoreNameIsRepeated) {
  load("_t=123 _t=456");
  char value[8];
  EXPECT_TRUE(parse_boot_arg("_t", value, sizeof value));
  EXPECT_STREQ(value, "123");
}

// parse_boot_arg() finds no argument if the text of all boot arguments is not longer than the caller's variable, in
// bytes.
TEST(BootArgs, AreIgnoredUnlessTheirTextIsLongerThanTheOutputVariable) {
  load("x=10");
  u32 value = 5;
  EXPECT_FALSE(parse_boot_arg("x", &value, 4));
  EXPECT_EQ(boot_arg("x", 7), 7u);
  load("x=10 ");
  EXPECT_TRUE(parse_boot_arg("x", &value, 4));
  EXPECT_EQ(value, 10u);
  load("");
  EXPECT_FALSE(parse_boot_arg("x", &value, 0));
}

TEST(BootArgs, LastArgumentIsFoundInATextOfMaximumLength) {
  std::string text(608, ' ');
  text.replace(602, 6, "end=42");
  load_boot_args(text.data(), text.size());
  EXPECT_EQ(boot_arg("end", 0), 42u);
}
}  // namespace
