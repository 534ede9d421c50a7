#include "sense/touch/raw/device/cover.h"

#include <gtest/gtest.h>

#include <algorithm>

// A touched glass does not count as covered. It is touched if the sum of its signals reaches a limit, which depends on
// the number of its nodes. The arrays of signals have room for a larger glass; their unused elements must not increase
// this limit.
TEST(CoverDetector, IsNotConfirmedWhileTheGlassIsTouched) {
  constexpr u32 kNodes = 42, kTouchedNodes = 36;
  constexpr s16 kTouch = 100;
  static TouchContacts contacts{};
  contacts.screening.large_duration = 2000;
  IntegerNodeImage position{};
  std::fill_n(position.begin(), kTouchedNodes, kTouch);
  CoverDetector cover;
  u32 time = 2000;
  const auto see = [&](float reference) {
    NodeImage image;
    image.fill(reference);
    for (u32 i = 0; i < 3; ++i)
      cover.update({.time = time += 250,
                    .nodes = kNodes,
                    .allows_whole_hand_touch = false,
                    .has_discarded_baseline = false,
                    .pressed_for = 0},
                   image, position, contacts);
    return cover.state;
  };
  EXPECT_EQ(see(300), CoverDetector::none);
  EXPECT_EQ(see(0), CoverDetector::suspected);
  EXPECT_EQ(see(0), CoverDetector::suspected);
  position = {};
  contacts.tracks[1].frames = 2;
  contacts.tracks[1].touch_time = time;
  contacts.tracks[1].phase = ContactPhase::accepted;
  EXPECT_EQ(see(0), CoverDetector::suspected) << "a light finger";
  contacts.tracks[1] = {};
  EXPECT_EQ(see(0), CoverDetector::permanent);
  EXPECT_EQ(cover.touched_for, 2u);
  EXPECT_EQ(see(0), CoverDetector::none);
  EXPECT_EQ(cover.touched_for, 0u) << "the next cover begins anew";
}
