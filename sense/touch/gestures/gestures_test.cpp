#include "sense/touch/gestures/gestures.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "sense/touch/native/simulated_touch_screen.h"

namespace {
struct GesturesTest : testing::Test, SimulatedTouchScreen {
  // Returns the successive gesture states of the first track.
  std::vector<Gesture> follow(const std::vector<std::vector<soc::Finger>>& frames) {
    std::vector<Gesture> states;
    for (const auto& fingers : frames) {
      process_fingers(fingers);
      const Gesture state = static_cast<Gesture>(contacts.tracks[1].screening.gesture);
      if (states.empty() || states.back() != state) states.push_back(state);
    }
    return states;
  }
  static std::vector<std::vector<soc::Finger>> line(soc::Finger from, soc::Finger to, u32 frames) {
    std::vector<std::vector<soc::Finger>> way;
    for (u32 i = 0; i <= frames; ++i)
      way.push_back({{from.x + (to.x - from.x) * i / frames, from.y + (to.y - from.y) * i / frames}});
    for (u32 i = 0; i < 8; ++i) way.push_back({});
    return way;
  }
};
using enum Gesture;

TEST_F(GesturesTest, DistinguishTapsFromHolds) {
  EXPECT_EQ(follow(line({11, 15}, {11, 15}, 6)), (std::vector{touching, tapped, ending, ended, none}));
  std::vector<std::vector<soc::Finger>> brief(8);
  brief[0] = {{11, 15}};
  EXPECT_EQ(follow(brief), (std::vector{touching, rejected, ended, none})) << "of a single frame";
  EXPECT_EQ(follow(line({11, 15}, {11, 15}, 40)),
            (std::vector{touching, held, reported, ending, ended, none}));
  EXPECT_EQ(follow(line({0, 15}, {0, 15}, 40)), (std::vector{touching, rejected, none, ended, none}))
      << "too near to the edge";
}

TEST_F(GesturesTest, ReportTheDirectionOfASwipe) {
  const struct {
    soc::Finger from, to;
    SwipeDirection direction;
  } swipes[] = {{{11, 8}, {11, 24}, SwipeDirection::down},
                {{11, 24}, {11, 8}, SwipeDirection::up},
                {{4, 15}, {19, 15}, SwipeDirection::right},
                {{19, 15}, {4, 15}, SwipeDirection::left}};
  for (const auto& [from, to, direction] : swipes) {
    const auto states = follow(line(from, to, 12));
    EXPECT_NE(std::ranges::find(states, swiped), states.end()) << static_cast<int>(direction);
    EXPECT_EQ(contacts.tracks[1].screening.direction, static_cast<u8>(direction));
  }
  const struct {
    const char* what;
    soc::Finger from, to;
  } others[] = {{"a diagonal line", {4, 8}, {19, 24}},
                {"a line along the upper edge", {4, 0}, {19, 0}},
                {"a line along the left edge", {0, 8}, {0, 24}}};
  for (const auto& [what, from, to] : others) {
    const auto states = follow(line(from, to, 12));
    EXPECT_EQ(std::ranges::find(states, swiped), states.end()) << what;
  }
}

TEST_F(GesturesTest, RequireASingleFinger) {
  std::vector<std::vector<soc::Finger>> two(6, {{5, 6}, {17, 25}});
  two.resize(12);
  const auto states = follow(two);
  EXPECT_EQ(std::ranges::find(states, tapped), states.end());
  EXPECT_EQ(gestures.selected_contact(contacts), nullptr);
}

// One of the two fingers uses the track of the finger that has just been lifted.
TEST_F(GesturesTest, IgnoreTwoFingersRightAfterAHold) {
  process_fingers_for(600, {{11, 15}});
  process_fingers_for(48, {});
  std::vector<std::vector<soc::Finger>> two(6, {{5, 6}, {17, 25}});
  two.resize(12);
  const auto states = follow(two);
  EXPECT_EQ(std::ranges::find(states, tapped), states.end());
}
}  // namespace
