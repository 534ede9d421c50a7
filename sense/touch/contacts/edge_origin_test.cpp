#include "sense/touch/contacts/edge_origin.h"

#include <gtest/gtest.h>

namespace {
// A contact that begins slightly outside the glass counts as coming from the edge only if the finger came from farther
// outside. This is estimated from the movement between the contact's first two frames.
TEST(EdgeOrigin, FastInwardMovementCountsAsComingFromTheEdge) {
  constexpr TouchGrid kGrid{.rows = 8, .columns = 6, .min_position = {0, 0}, .max_position = {2000, 3000}};
  for (const s16 step : {20, 300}) {
    TouchTrack track{};
    track.start = track.position = {-38, 1500};
    track.first_span = track.second_span = 16;
    track.frames = 1;
    classify_edge_contact(kGrid, 0, false, track);
    EXPECT_TRUE(track.flags & kAtEdge);
    track.first_step = {step, 0};
    track.position.x = static_cast<s16>(track.position.x + step);
    track.frames = 2;
    track.flags &= static_cast<u16>(~kMovedAwayFromEdge);
    classify_edge_contact(kGrid, 16, false, track);
    EXPECT_EQ((track.flags & kAtEdge) != 0, step == 300) << step;
  }
}

// A finger that comes over the upper edge is accepted at once, but only for five seconds if it stays there.
TEST(EdgeOrigin, ContactsAreAcceptedAtAnEdgeForFiveSeconds) {
  using enum ContactPhase;
  constexpr TouchGrid kGrid{.rows = 8, .columns = 6, .min_position = {0, 0}, .max_position = {2000, 3000}};
  constexpr u32 kStart = 1000;
  TouchTrack track{};
  track.start = track.position = {1000, -50};
  track.touch_time = kStart;
  const auto judge = [&](u32 now, ContactPhase state) {
    ++track.frames;
    track.phase = state;
    classify_edge_contact(kGrid, now, false, track);
    return track.phase;
  };
  EXPECT_EQ(judge(kStart, touched_down), touched_down);
  EXPECT_EQ(judge(kStart + 10, touching), just_accepted);
  EXPECT_EQ(judge(kStart + 4999, touching), accepted);
  EXPECT_EQ(judge(kStart + 5000, touching), just_released);
  EXPECT_EQ(judge(kStart + 5010, touching), released);
  EXPECT_EQ(judge(kStart + 5020, just_accepted), just_accepted) << "it has moved inward";
  EXPECT_EQ(judge(kStart + 5030, touching), touching);
}
}  // namespace
