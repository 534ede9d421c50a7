// needs: sense/touch/contacts/classes.cpp
#include "sense/touch/raw/glass/watchdog.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
constexpr u32 kFrame = 20;  // time between two frames, in milliseconds

// A glass whose values remain constant, as with a wrong baseline.
struct Baselines : testing::Test {
  // Returns the time until the baseline has to be learned again, in milliseconds, or 0 if it stays valid.
  u32 valid_for(u32 longest = 20'000) {
    for (u32 passed = kFrame; passed <= longest; passed += kFrame)
      if (must_relearn_baselines(time += kFrame, position, force, state, contacts)) return passed;
    return 0;
  }
  void rest_a_faint_finger() {
    TouchTrack& track = contacts.tracks[1];
    track.frames = 10;
    track.strength = 50;
    track.accept_time = time;
  }

  IntegerNodeImage position{}, force{};
  TouchState state{};
  TouchContacts contacts{};
  u32 time = 1000;
};
}  // namespace

TEST_F(Baselines, StayValidOnAnUntouchedGlass) { EXPECT_EQ(valid_for(), 0u); }

TEST_F(Baselines, AreLearnedAgainIfTheGlassSeemsTouchedWithoutAFinger) {
  const struct {
    const char* sign;
    s16 position, force;
    u32 least, most;  // limits for the time until the baseline is learned again, in milliseconds
  } kCases[] = {
      {"negative values", -100, 0, 160, 240},
      {"constant pressure", 0, 100, 3000, 3300},
      {"constant touches", 200, 0, 4200, 8000},
  };
  for (const auto& [sign, at, pressed, least, most] : kCases) {
    SCOPED_TRACE(sign);
    position.fill(at);
    force.fill(pressed);
    contacts = {};
    state.is_touched = false;
    const u32 passed = valid_for();
    EXPECT_GE(passed, least);
    EXPECT_LE(passed, most);
    contacts = {};
    state.is_touched = true;
    EXPECT_EQ(valid_for(), 0u) << "with a finger";
  }
}

// Otherwise, the next touch could be ignored.
TEST_F(Baselines, StayValidWhenAFingerIsLiftedAfterALongRest) {
  for (u32 rest = 4200; rest < 8400; rest += 400) {
    position.fill(200);
    state.is_touched = true;
    EXPECT_EQ(valid_for(rest), 0u);
    state.is_touched = false;
    EXPECT_EQ(valid_for(kFrame), 0u) << "its last frame";
    position.fill(0);
    EXPECT_EQ(valid_for(1000), 0u) << "after " << rest << " ms";
  }
}

TEST_F(Baselines, StayValidIfNegativeValuesAreBrief) {
  for (u32 i = 0; i < 10; ++i) {
    position.fill(-100);
    EXPECT_EQ(valid_for(120), 0u);
    position.fill(0);
    EXPECT_EQ(valid_for(120), 0u);
  }
}

TEST_F(Baselines, AreLearnedAgainIfAFaintContactRestsForFiveSeconds) {
  state.is_touched = true;
  for (const u32 days : {0, 35}) {
    contacts = {};
    time = days * 86'400'000 + 1000;
    rest_a_faint_finger();
    EXPECT_NEAR(valid_for(), 5000, 100) << "after " << days << " days";
  }
  contacts = {};
  for (u32 i = 0; i < 5; ++i) {
    rest_a_faint_finger();
    EXPECT_EQ(valid_for(3000), 0u) << "after a movement";
    contacts.tracks[1].position.x = 100;
    EXPECT_EQ(valid_for(100), 0u);
    contacts.tracks[1].position.x = 0;
  }
}
