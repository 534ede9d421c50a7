// Draws fingers on a glass, and checks the positions of the contacts.
#include "sense/touch/contacts/kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/contacts/track_motion.h"
#include "soc/sense/touch_glass.h"

namespace {
constexpr ContactRules kRules{.min_peak = 120,
                              .min_edge_peak = 120,
                              .score = nullptr,
                              .is_settled = [](const TouchTrack& track) { return track.strength > 11; },
                              .is_fading = [](const TouchTrack&) { return false; }};

struct ContactsTest : testing::Test {
  ContactsTest() {
    for (s32 row = 0; row < static_cast<s32>(kGridRows); ++row)
      for (s32 column = 0; column < static_cast<s32>(kGridColumns); ++column)
        grid.positions[row][column] = {static_cast<s16>(452 * (column - 1)),
                                       static_cast<s16>(452 * (row - 1))};
    grid.max_position = {5 * 452, 7 * 452};
    tulvo_state_reset(memory);
  }

  void process_fingers(const std::vector<soc::Finger>& fingers) {
    const auto values = glass.measure(fingers);
    TouchFrame frame{image_of(grid, values.data()), {}};
    begin_frame(time += 16, memory.record.timing, contacts);
    tulvo_signal_kernel(grid, rules, frame, memory);
  }
  std::vector<const TouchTrack*> touching() {
    std::vector<const TouchTrack*> tracks;
    for (const TouchTrack& track : contacts.live_tracks())
      if (track.frames) tracks.push_back(&track);
    return tracks;
  }
  double distance(const TouchTrack& track, const soc::Finger& finger) const {
    return std::hypot(track.position.x / 100.0 - finger.x, track.position.y / 100.0 - finger.y);
  }

  TouchGrid grid{.rows = 8, .columns = 6};
  soc::TouchGlass glass{.rows = 8, .columns = 6};
  ContactRules rules = kRules;
  ContactSearchState<10> memory;
  TouchContacts& contacts = memory.record.contacts;
  u32 time = 1000;
};

TEST_F(ContactsTest, FindsAFingerAtAnyPosition) {
  double worst = 0;
  for (double force : {0.2, 1.0, 2.0})
    for (double y = 5; y < 27; y += 0.7)
      for (double x = 5; x < 18; x += 0.7) {
        const soc::Finger finger{x, y, force};
        process_fingers({finger});
        ASSERT_EQ(touching().size(), 1u) << x << ' ' << y << ' ' << force;
        worst = std::max(worst, distance(*touching()[0], finger));
        for (u32 i = 0; i < 4; ++i) process_fingers({});
        ASSERT_TRUE(touching().empty());
      }
  EXPECT_LT(worst, 0.9);
}

TEST_F(ContactsTest, ReportsTheVelocityInEighthsOfAMillimetrePerSecond) {
  constexpr double kRight = 60, kUp = 100;  // in mm/s
  for (u32 i = 0; i < 8; ++i) {
    const double seconds = 0.016 * i;
    process_fingers({{8 + kRight * seconds, 24 - kUp * seconds}});
  }
  ASSERT_EQ(touching().size(), 1u);
  const ReportedContact contact = reported_contact(grid, *touching()[0]);
  EXPECT_NEAR(contact.velocity_x, 8 * kRight, 80);
  EXPECT_NEAR(contact.velocity_y, -8 * kUp, 80);
}

TEST_F(ContactsTest, KeepsTwoPassingFingersApart) {
  for (double way = 0; way <= 1; way += 0.02) {
    const soc::Finger down{4, 4 + 24 * way}, up{18, 28 - 24 * way};
    process_fingers({down, up});
    if (way < 0.1) continue;
    const auto tracks = touching();
    ASSERT_EQ(tracks.size(), 2u) << way;
    EXPECT_LT(distance(*tracks[0], down), 2) << way;
    EXPECT_LT(distance(*tracks[1], up), 2) << way;
    EXPECT_EQ(tracks[0]->phase, ContactPhase::accepted);
    EXPECT_EQ(tracks[1]->status, ContactStatus::additional_finger);
  }
}

TEST_F(ContactsTest, ClassifiesAContactAsNewThenAcceptedThenLifted) {
  std::vector<ContactPhase> life;
  const TouchTrack& track = contacts.tracks[1];
  for (const bool touches : {false, true, true, false, false, false, false, true}) {
    process_fingers(touches ? std::vector<soc::Finger>{{10, 10}} : std::vector<soc::Finger>{});
    life.push_back(track.phase);
  }
  using enum ContactPhase;
  EXPECT_EQ(life, (std::vector{none, just_accepted, accepted, lifted, none, none, none, just_accepted}));
  EXPECT_EQ(contacts.summary.tracks.begun, 1u << 1);
  EXPECT_EQ(contacts.flags, 0x110);
}

TEST_F(ContactsTest, CanStopAcceptingAFingerWhenItsReleaseBegins) {
  constexpr s16 kFirm = 100;
  rules.is_settled = [](const TouchTrack& track) { return track.strength > kFirm; };
  rules.is_fading = [](const TouchTrack& track) { return track.strength <= kFirm; };
  for (const bool drops_released : {false, true}) {
    tulvo_state_reset(memory);
    rules.drops_released = drops_released;
    for (u32 i = 0; i < 3; ++i) process_fingers({{10, 10, 1}});
    EXPECT_EQ(contacts.flags, 0x10);
    process_fingers({{10, 10, 0.1}});
    EXPECT_EQ(contacts.tracks[1].phase, ContactPhase::just_released);
    EXPECT_EQ(contacts.flags, drops_released ? 0x80 : 0x10);
  }
}

// The outermost nodes are at the edge of the glass, so that half of a finger there is outside the sensor.
TEST_F(ContactsTest, FindsAFingerAtTheEdge) {
  const auto worst = [&](u32 options) {
    double farthest = 0;
    for (const soc::Finger& finger : std::vector<soc::Finger>{
             {0, 15}, {22.6, 15}, {11, 0}, {11, 31.6}, {1, 8}, {8, 1}, {14, 31}, {21.6, 23}}) {
      tulvo_state_reset(memory);
      contacts.screening.options = options;
      for (u32 i = 0; i < 3; ++i) process_fingers({finger});
      if (touching().size() != 1) return 100.0;
      farthest = std::max(farthest, distance(*touching()[0], finger));
    }
    return farthest;
  };
  const double with = worst(0), without = worst(kNoBorderEstimation);
  EXPECT_LT(with, 0.9);
  EXPECT_GT(without, with + 0.3);
}

TEST_F(ContactsTest, FindsAFingerThatOnlyTheLastRowDetects) {
  TouchFrame frame;
  const s16 row[] = {20, 60, 150, 70, 15, 0};
  for (s32 column = 1; column <= 6; ++column) frame.signal[{8, column}] = row[column - 1];
  contacts.screening.options = kNoBorderEstimation;
  begin_frame(time, memory.record.timing, contacts);
  tulvo_signal_kernel(grid, kRules, frame, memory);
  ASSERT_EQ(touching().size(), 1u);
  EXPECT_EQ(touching()[0]->position.y, grid.max_position.y + 45);
  EXPECT_EQ(touching()[0]->strength, 25);
}

TEST_F(ContactsTest, IgnoresWeakTouchesWhileMuchOfTheGlassIsTouched) {
  contacts.screening.is_busy = 1;
  process_fingers({{10, 15, 0.1}});
  EXPECT_TRUE(touching().empty());
  process_fingers({{10, 15, 1}});
  EXPECT_EQ(touching().size(), 1u);
  contacts.screening.is_busy = 0;
  process_fingers({{10, 15, 1}, {20, 28, 0.2}});
  ASSERT_EQ(touching().size(), 2u);
  EXPECT_TRUE(touching()[1]->threshold_dropped) << "it may have been there before";
}

// The blob of one contact has disappeared, and the blob of another contact has grown by its size. The contacts only
// count as merged if the density of the remaining blob has not increased, so the test leaves it unchanged.
TEST_F(ContactsTest, DetectsThatAContactMergedIntoAnother) {
  const auto bind = [&](u32 track, u32 slot, s16 major) {
    contacts.blobs[slot] = {
        .strength = 100, .density = 100, .shape = {16384, major, 400, 512}, .slot = static_cast<u8>(slot)};
    contacts.tracks[track].slot = static_cast<u8>(slot);
  };
  for (const auto& [stays, ends] : {std::pair{1u, 2u}, {2u, 1u}})
    for (const s16 grown : {1600, 1400}) {
      tulvo_state_reset(memory);
      bind(stays, kFirstBlob, 800);
      bind(ends, kFirstBlob + 1, 800);
      for (u32 i = 0; i < 3; ++i) {
        begin_frame(time += 16, memory.record.timing, contacts);
        update_tracks(grid, memory.record.timing, 0, contacts);
      }
      bind(stays, kFirstBlob, grown);
      contacts.tracks[ends].slot = 0;
      update_tracks(grid, memory.record.timing, 0, contacts);
      EXPECT_EQ(contacts.tracks[ends].merged, grown == 1600) << "into track " << stays;
      bind(ends, kFirstBlob + 1, 800);
      update_tracks(grid, memory.record.timing, 0, contacts);
      EXPECT_FALSE(contacts.tracks[ends].merged) << "the next contact with this track";
    }
}

TEST_F(ContactsTest, SmoothsTheOrientationOfGrowingContactsOnCleanGlass) {
  constexpr u16 kBefore = 10000, kNow = 14000;
  constexpr s16 kLong = 512;
  for (const bool is_clean : {false, true}) {
    grid.is_clean = is_clean;
    tulvo_state_reset(memory);
    TouchTrack& track = contacts.tracks[1];
    for (const auto& [orientation, major] : {std::pair{kBefore, s16{800}}, {kNow, s16{1100}}}) {
      contacts.blobs[kFirstBlob] = {.shape = {orientation, major, 400, kLong}, .slot = kFirstBlob};
      track.slot = kFirstBlob;
      begin_frame(time += 16, memory.record.timing, contacts);
      update_tracks(grid, memory.record.timing, 0, contacts);
    }
    EXPECT_EQ(track.shape.major, 1100);
    EXPECT_EQ(track.shape.orientation, is_clean ? (kBefore + kNow) / 2 : kNow);
  }
}

TEST_F(ContactsTest, SetsTheStrengthOfALiftedContactToZero) {
  for (const bool is_clean : {false, true}) {
    grid.is_clean = is_clean;
    tulvo_state_reset(memory);
    process_fingers({{10, 10}});
    const TouchTrack& track = contacts.tracks[1];
    const s16 density = track.density;
    ASSERT_GT(density, 0);
    process_fingers({});
    EXPECT_EQ(track.phase, ContactPhase::lifted);
    EXPECT_EQ(track.strength, 0);
    EXPECT_EQ(track.density, is_clean ? density : 0);
  }
}

// In the host's test modes, contacts are still followed while a large object covers the glass. The object may have
// replaced a contact that has just been lifted.
TEST_F(ContactsTest, DoesNotAcceptALiftedContactAgain) {
  process_fingers({{10, 10}});
  process_fingers({});
  TouchTrack& track = contacts.tracks[1];
  const u32 accepted_at = track.accept_time;
  track.strength = 400;  // the object's
  process_fingers({});
  EXPECT_EQ(track.accept_time, accepted_at);
  EXPECT_EQ(contacts.summary.tracks.accepted, 0u);
}

TEST_F(ContactsTest, AcceptsFingersAfterTheFrameTimeWrapsAround) {
  time = 0xFFFF'FF00;
  process_fingers({{10, 10}});
  while (time > 1000) process_fingers({});
  process_fingers({{10, 10}});
  EXPECT_EQ(contacts.tracks[1].phase, ContactPhase::just_accepted);
  process_fingers({});
  EXPECT_EQ(contacts.tracks[1].phase, ContactPhase::lifted);
}

// Otherwise, a host could mistake the two for one finger that has jumped.
TEST_F(ContactsTest, NewFingerDoesNotReuseTheNumberOfAJustLiftedOne) {
  process_fingers({{5, 5}});
  ASSERT_EQ(touching().size(), 1u);
  const u8 lifted = touching()[0]->id;
  process_fingers({});
  process_fingers({{15, 25}});
  ASSERT_EQ(touching().size(), 1u);
  EXPECT_NE(touching()[0]->id, lifted);
}

TEST_F(ContactsTest, IgnoresAFifthFinger) {
  const std::vector<soc::Finger> fingers{
      {1, 1, 0.2}, {21, 1, 0.2}, {1, 30, 0.2}, {21, 30, 0.2}, {11, 15, 0.2}};
  for (u32 i = 0; i < 5; ++i) process_fingers(fingers);
  EXPECT_EQ(touching().size(), 4u);
  EXPECT_EQ(contacts.blob_count, 7);
}

TEST_F(ContactsTest, StaysInBoundsForAnyInput) {
  std::uniform_int_distribution<int> any(-32768, 32767), some(-200, 1500);
  for (u32 i = 0; i < 20000; ++i) {
    TouchFrame frame;
    grid.for_each_node(
        [&](Node node) { frame.signal[node] = static_cast<s16>((i % 4 ? some : any)(glass.random)); });
    if (i == 1) std::ranges::fill(std::span(&frame.signal.values[1][1], 62), s16{32767});
    begin_frame(time += i % 1000 ? i % 40 : 1u << 30, memory.record.timing, contacts);
    tulvo_signal_kernel(grid, kRules, frame, memory);
    for (const TouchTrack* const track : touching()) ASSERT_GE(track->slot, kFirstBlob);
  }
}
}  // namespace
