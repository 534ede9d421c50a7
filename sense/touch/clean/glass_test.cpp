#include "sense/touch/clean/glass.h"

#include <gtest/gtest.h>

#include "sense/touch/contacts/edge_origin.h"
#include "sense/touch/contacts/kernel.h"
#include "soc/sense/touch_glass.h"

namespace {
constexpr double kSmall = soc::TouchGlass::kPitch, kLarge = 5.2;

struct CleanGlass {
  static constexpr ContactRules kRules{
      .min_peak = 84,
      .min_edge_peak = 60,
      .score = nullptr,
      .is_settled = [](const TouchTrack& track) { return track.strength > 11; },
      .is_fading = [](const TouchTrack&) { return false; },
      .min_density = 153};

  explicit CleanGlass(double pitch) {
    const DistanceOnGlass length{static_cast<s32>(pitch * 100), 100};
    grid = grid_from_geometry(
        {.row = length, .column = length, .bottom = length, .top = length, .side = length});
    glass.pitch = pitch;
    tulvo_state_reset(memory);
  }
  const TouchTrack& process_fingers(const std::vector<soc::Finger>& fingers, u32 frames) {
    for (u32 i = 0; i < frames; ++i) {
      TouchFrame frame{image_of(grid, glass.measure(fingers).data()), {}, false};
      begin_frame(time += 16, memory.record.timing, memory.record.contacts);
      tulvo_signal_kernel(grid, kRules, frame, memory);
    }
    return memory.record.contacts.tracks[1];
  }

  TouchGrid grid;
  soc::TouchGlass glass{.rows = kCleanGlassRowCount, .columns = kCleanGlassColumnCount};
  ContactSearchState<9> memory;
  u32 time = 1000;
};

// Beyond the sensor's last nodes, the signal of imaginary nodes is estimated, with different weights for each size of
// glass.
TEST(CleanGlassTest, LocatesFingersBetweenTheOutermostNodesAndTheEdge) {
  constexpr double kBeyond = -2;
  for (const double pitch : {kSmall, kLarge}) {
    SCOPED_TRACE(pitch);
    const double middle = 3 * pitch;
    EXPECT_NEAR(CleanGlass(pitch).process_fingers({{kBeyond, middle}}, 6).position.x / 100.0, kBeyond, 0.4);
    EXPECT_NEAR(CleanGlass(pitch).process_fingers({{middle, kBeyond}}, 6).position.y / 100.0, kBeyond, 0.4);
    EXPECT_TRUE(CleanGlass(pitch).process_fingers({{middle, kBeyond}}, 1).flags & kAtEdge)
        << "a swipe begins";
  }
}

// The hand is simulated by many light touches that cover a whole corner.
TEST(CleanGlassTest, DetectsAHandThatCoversOneCorner) {
  constexpr double kReach = 16, kForce = 0.004;  // force on each square millimetre
  std::vector<soc::Finger> hand;
  for (double x = -2.5; x < kReach; ++x)
    for (double y = -2.5; y < kReach; ++y)
      if (x * x + y * y < kReach * kReach) hand.push_back({x, y, kForce});
  EXPECT_EQ(CleanGlass(kLarge).process_fingers(hand, 6).status, ContactStatus::wide);
}
}  // namespace
