#include "sense/touch/contacts/classes.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
// Contacts in the middle of the glass, each with its own width.
struct ContactStatuses : testing::Test {
  static constexpr s32 kNarrow = 0, kWide = 256;

  // Returns the last contact's status after the time has passed.
  ContactStatus next_status(u32 milliseconds, const std::vector<s32>& widths) {
    for (const u32 end = timing.time + milliseconds; timing.time < end;) {
      timing.time += 10;
      for (u32 i = 0; i < widths.size(); ++i) {
        TouchTrack& track = contacts.live_tracks()[i];
        track.id = static_cast<u8>(i + 1);
        track.position = {1000, 1500};
        track.strength = 100;
        track.width_score = widths[i];
        ++track.frames;
      }
      classify_tracks(grid, rules, timing, false, contacts);
    }
    return contacts.live_tracks()[widths.size() - 1].status;
  }

  const TouchGrid grid{.rows = 8, .columns = 6, .min_position = {0, 0}, .max_position = {2000, 3000}};
  const ContactRules rules{.min_peak = 120,
                           .min_edge_peak = 120,
                           .score = nullptr,
                           .is_settled = [](const TouchTrack&) { return true; },
                           .is_fading = [](const TouchTrack&) { return false; }};
  TouchTiming timing{.time = 1000};
  TouchContacts contacts{};
};
}  // namespace

TEST_F(ContactStatuses, ContactIsNoFingerAfterFiveWideSeconds) {
  EXPECT_EQ(next_status(4000, {kWide}), ContactStatus::wide);
  EXPECT_EQ(next_status(10, {kNarrow}), ContactStatus::first_finger);
  EXPECT_EQ(next_status(5000, {kWide}), ContactStatus::wide) << "the time begins anew";
  EXPECT_EQ(next_status(50, {kWide}), ContactStatus::persistently_wide);
}

TEST_F(ContactStatuses, WideContactBesideTwoFingersIsNoFinger) {
  EXPECT_EQ(next_status(100, {kNarrow, kWide}), ContactStatus::wide);
  EXPECT_EQ(next_status(10, {kNarrow, kNarrow, kWide}), ContactStatus::persistently_wide);
}
