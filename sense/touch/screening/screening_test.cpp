/*
 * Tests the screening with frames from a simulated touch screen, which the fixture inherits along
 * with the settings that the tests change, such as is_touch_active. process_fingers handles a
 * single frame and process_fingers_for a span of milliseconds; the results are read from contacts
 * and object. The last test drives TouchKindEstimator directly, with its own timing and activity.
 */
#include "sense/touch/screening/screening.h"

#include <gtest/gtest.h>

#include "sense/touch/native/simulated_touch_screen.h"

namespace {
struct ScreeningTest : testing::Test, SimulatedTouchScreen {
  // Fills the glass with touches 4 apart, both ends of x included: hand(0, 24) has 8 rows of 7, or
  // 56 parts.
  static std::vector<soc::Finger> hand(double from_x, double to_x, double force = 0.5) {
    std::vector<soc::Finger> parts;
    for (double y = 0; y < 32; y += 4)
      for (double x = from_x; x <= to_x; x += 4) parts.push_back({x, y, force});
    return parts;
  }
};

TEST_F(ScreeningTest, AcceptsFingers) {
  process_fingers_for(300, {{11, 15}});
  EXPECT_EQ(contacts.tracks[1].status, ContactStatus::first_finger);
  EXPECT_EQ(contacts.tracks[1].phase, ContactPhase::accepted);
  EXPECT_FALSE(object.is_confirmed);
}

TEST_F(ScreeningTest, DetectsAHandAsOneLargeObject) {
  process_fingers({{11, 15}});
  for (u32 i = 1; i <= 3; ++i) {
    process_fingers(hand(0, 24));
    EXPECT_EQ(object.is_confirmed, i == 3) << i;
    // Hidden from the first frame on, although confirmed in the third, since the first frames
    // reset the contacts.
    EXPECT_TRUE(object.hides_contacts);
  }
  EXPECT_EQ(contacts.flags & kLargeObject, kLargeObject);
  EXPECT_NEAR(object.shape.position.x, 1130, 200);
  // At 20 ms per frame this would be 500 frames, well past the 255 at which large_frames stops.
  process_fingers_for(10000, hand(0, 24));
  EXPECT_TRUE(object.is_confirmed) << "for as long as it lies there";
  EXPECT_NEAR(contacts.screening.large_duration, 10'000, 100);
  process_fingers_for(100, {});
  EXPECT_FALSE(object.is_confirmed);
  EXPECT_EQ(contacts.screening.large_duration, 0u);
  process_fingers_for(200, {{11, 15}});
  EXPECT_EQ(contacts.tracks[1].status, ContactStatus::first_finger);
}

TEST_F(ScreeningTest, ConfirmsLargeObjectsAfterSixFramesInTouchActiveMode) {
  is_touch_active = true;
  for (u32 i = 1; i <= 6; ++i) {
    process_fingers(hand(0, 24));
    EXPECT_EQ(object.is_confirmed, i == 6) << i;
  }
}

TEST_F(ScreeningTest, HoldsNewFingersBackForFiveFramesInTouchActiveMode) {
  is_touch_active = true;
  u32 held_back = 0;
  // The first accepted frame is held with a countdown of 5; 4, 3, 2 and 1 hold it for four more,
  // and at 0 the finger is let go.
  for (u32 i = 0; i < 20; ++i) {
    process_fingers({{11, 15}});
    held_back += contacts.tracks[1].status == ContactStatus::held_back;
  }
  EXPECT_EQ(held_back, 5u);
  EXPECT_EQ(contacts.tracks[1].status, ContactStatus::first_finger);
}

TEST_F(ScreeningTest, RejectsAnObjectAlongASide) {
  may_contain_hand = true;
  std::vector<soc::Finger> edge;
  // A column of 8 touches gives touches_left the more than 5 nodes it needs, while the low force
  // keeps the largest value under its limit of 440.
  for (u32 row = 0; row < 8; ++row) edge.push_back({0, row * soc::TouchGlass::kPitch, 0.05});
  process_fingers_for(1000, edge);
  for (const TouchTrack& track : contacts.live_tracks())
    EXPECT_TRUE(!tulvo_track_is_reported(track) || track.status == ContactStatus::rejected) << +track.id;
}

TEST_F(ScreeningTest, PalmDetectionIgnoresReleasedContactsOnCleanGlass) {
  may_contain_hand = true;
  std::vector<soc::Finger> edge;
  for (u32 row = 1; row < 7; ++row) edge.push_back({0, row * soc::TouchGlass::kPitch, 0.05});
  for (const bool watches : {true, false}) {
    includes_released_frames = watches;
    process_fingers_for(1000, {});
    process_fingers_for(100, edge);
    EXPECT_LT(contacts.tracks[1].status, ContactStatus::wide);
    // If this frame is evaluated, its empty image lowers min_border_difference, and the contact no
    // longer looks like a palm.
    process_fingers({});
    EXPECT_EQ(contacts.tracks[1].phase, ContactPhase::lifted);
    EXPECT_EQ(contacts.tracks[1].status == ContactStatus::rejected, !watches)
        << contacts.screening.palms[0].min_border_difference;
  }
}

// While the host expects swipes from an edge, contacts that rest are rejected, except for those at the edge itself. A
// pause between two frames makes them suspicious.
TEST_F(ScreeningTest, RejectsRestingContactsIfSwipesAreExpected) {
  enum : u8 { kNone, kBottom, kTop };
  const struct {
    u8 side;
    double y;
    bool is_rejected;
  } kCases[] = {{kNone, 15, false},   {kBottom, 15, true}, {kTop, 15, true}, {kBottom, 2, true},
                {kBottom, 30, false}, {kTop, 2, false},    {kTop, 30, true}};
  for (const auto& [side, y, is_rejected] : kCases) {
    SCOPED_TRACE(testing::Message() << "side " << +side << ", y " << y);
    process_fingers_for(1000, {});
    swipe_start_edge = side;
    const std::vector<soc::Finger> finger{{11, y}};
    process_fingers_for(100, finger);
    // Makes an interval of more than 85 ms, which sets may_be_swipe.
    time += 100;
    process_fingers_for(80, finger);
    // At most 280 ms have passed since the touch, less than the 326 needed; the next 100 ms bring
    // it past the limit.
    EXPECT_EQ(contacts.tracks[1].status, ContactStatus::first_finger) << "before it has rested long enough";
    process_fingers_for(100, finger);
    EXPECT_EQ(contacts.tracks[1].status == ContactStatus::rejected, is_rejected);
  }
}

TEST(TouchKindTest, ContinuousSignalChangesIndicateWaterOrAHand) {
  TouchKindEstimator kind;
  ScreeningRecord record = {};
  TouchKindEstimator::tulvo_class_estimate_reset(record.estimate);
  const TouchGrid grid{.rows = 8, .columns = 6};
  TouchTiming timing{.time = 1000};
  const auto pass = [&](u32 seconds, s32 motion) {
    // 50 frames of 20 ms make a second. The activity alternates between 0 and `motion`, so with 30
    // it changes by 30 from frame to frame.
    for (u32 i = 0; i < seconds * 50; ++i) {
      timing.previous_time = timing.time;
      timing.time += 20;
      record.previous_activity = record.activity;
      record.activity = i % 2 ? motion : 0;
      kind.update({.grid = grid,
                   .timing = timing,
                   .figures = {},
                   .is_touch_active = false,
                   .frames_until_large = 3,
                   .may_contain_hand = false,
                   .is_held = false,
                   .is_released = true,
                   .includes_released_frames = true,
                   .swipe_start_edge = 0},
                  3, record);
    }
  };
  pass(3, 0);
  EXPECT_EQ(record.estimate.chosen, 0);
  pass(20, 30);
  EXPECT_EQ(record.estimate.chosen, 2) << "it moves all the time";
  // The next pass copies the moved time to previous_time, so interval() stays at 20 and the gap
  // shows only against a time kept from earlier.
  timing.time += 25000;
  pass(1, 0);
  EXPECT_EQ(record.estimate.chosen, 0) << "after a long pause nothing is known";
}
}  // namespace
