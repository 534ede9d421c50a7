#include "display/power/clock_data.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/stopped.h"
#include "kit/formats/property_table.h"

namespace {
template <u32 pipe, u32 frequency>
constexpr Property kClock[] = {{"pipe-idx", pipe}, {"vid-clk-freq", frequency}};
template <u32 pipe, u32 frequency>
constexpr Property kTiming[] = {{"vid-clk-config", kClock<pipe, frequency>}};

std::string clocks(Property timing, u16 pipe) {
  const Property link[] = {timing};
  const Property target[] = {{"vid-link-data", std::span<const Property>(link)}};
  std::string text;
  try {
    for (const auto& entry : read_video_clocks(*ZLKDictionary::initWithObjects(target), pipe))
      text += std::to_string(entry.pipe) + ":" + std::to_string(entry.frequency) + " ";
  } catch (const Stopped& stopped) {
    return "stopped";
  }
  return text;
}

TEST(ClockData, SelectsOnlyTheClocksOfTheRequestedPipe) {
  static constexpr Property kThree[] = {{"", kTiming<0, 10>}, {"", kTiming<1, 20>}, {"", kTiming<0, 30>}};
  static constexpr Property kClocks[] = {{"", kClock<1, 5>}, {"", kClock<0, 6>}, {"", kClock<0, 7>}};
  static constexpr Property kChoice[] = {{"vid-clk-config", PropertyList{kClocks}}};
  static constexpr Property kBroken[] = {{"vid-clk-config", 7}};
  const struct {
    Property timing;
    u16 pipe;
    const char* expected;
  } cases[] = {
      {{"timing", kTiming<0, 24>}, 0, "0:24 "},
      {{"timing", kTiming<1, 24>}, 0, "stopped"},  // the only clock belongs to another pipe
      {{"timing", PropertyList{kThree}}, 0, "0:10 0:30 "},
      {{"timing", PropertyList{kThree}}, 2, "stopped"},
      {{"timing", PropertyList{}}, 0, "stopped"},
      {{"timing", kChoice}, 0, "0:6 "},
      {{"timing", kChoice}, 2, "stopped"},
      {{"timing", kBroken}, 0, "stopped"},
      {{"nothing", 1}, 0, ""},
  };
  for (const auto& [timing, pipe, expected] : cases) EXPECT_EQ(clocks(timing, pipe), expected) << pipe;
}
}  // namespace
