#include "sense/touch/contacts/edge_origin.h"

#include <gtest/gtest.h>

namespace {
// A contact that begins slightly outside the glass counts as coming from the edge only if the finger came from farther
// outside. This is estimated from the movement between the contact's first two frames.
TEST(EdgeOrigin, FastInwardMovementCountsAsComingFromTheEdge) {
  constexpr TouchGrid kGrid{.rows = 8, .columns = 6, .least = {0, 0}, .most = {2000, 3000}};
  for (const s16 step : {20, 300}) {
    TouchTrack track{};
    track.start = track.position = {-38, 1500};
    track.first_span = track.second_span = 16;
    track.frames = 1;
    judge_edge(kGrid, 0, false, track);
    EXPECT_TRUE(track.flags & kAtEdge);
    track.first_step = {step, 0};
    track.position.x = static_cast<s16>(track.position.x + step);
    track.frames = 2;
    track.flags &= static_cast<u16>(~kHasLeftEdge);
    judge_edge(kGrid, 16, false, track);
    EXPECT_EQ((track.flags & kAtEdge) != 0, step == 300) << step;
  }
}
}  // namespace
