// needs: images/dispfw
// A panel that ages shows an even picture all the same, also after a restart.
#include <gtest/gtest.h>

#include <cmath>

#include "display/burnin/processor/statistics.h"
#include "host/display/machine.h"

namespace {
constexpr u32 kWidth = 396, kHeight = 484, kSamples = kWidth * kHeight;
constexpr u32 kBrightness = 15;  // property

struct Ageing : testing::Test {
  struct Run {
    Run() {
      machine.session.boot();
      driver.connect();
      driver.link.call(host_calls::set_fixed, kBrightness, 650 << 16);
      machine.pipe.panel.ages = true;
    }
    host::DisplayMachine machine;
    host::DisplayDriver& driver = machine.driver;
  };

  // An hour of a watch face: white figures that never move, and a hand.
  static void show_for_hours(Run& run, const host::Surface& face, u32 hours) {
    for (u32 i = 0; i < 30 * hours; ++i) {
      run.driver.wait(run.driver.show({{face}}, i % 2));
      run.machine.session.run_for(120 * soc::kSecond);
    }
    run.driver.wait(run.driver.show({}));  // the last one counts when another follows
    run.machine.session.run_for(soc::kSecond);
  }
  static host::Surface face(host::DisplayDriver& driver) {
    const host::Surface surface = driver.allocate(kWidth, kHeight - 4);
    for (u32 y = 0; y < kHeight - 4; ++y)
      for (u32 x = 0; x < kWidth; ++x)
        surface.pixel(x, y) = (x / 40 + y / 40) % 3 ? 0xFF00'0000 : 0xFFFF'FFFF;
    return surface;
  }
  // By how much pixels of an even picture differ.
  static float unevenness(Run& run) {
    run.driver.wait(run.driver.show({}, 0x80'8080));
    float lowest = 1, highest = 0;
    for (const soc::Light& light : run.machine.pipe.panel.light().pixels)
      for (const float each : light) {
        lowest = std::min(lowest, each);
        highest = std::max(highest, each);
      }
    return highest / lowest - 1;
  }
  // What the host would have saved of such a panel.
  static std::vector<u32> history_of(const soc::Image<soc::Light>& age) {
    std::vector<u32> history;
    for (u32 colour = 0; colour < 3; ++colour)
      for (const soc::Light& each : age.pixels) history.push_back(static_cast<u32>(each[colour] * 32));
    return history;
  }
};

TEST_F(Ageing, APanelThatHasWornForYearsIsEvenOnceItsHistoryIsThere) {
  Run run;
  run.driver.wait(run.driver.show({}, 1));
  auto& age = run.machine.pipe.panel.age;
  for (u32 i = 0; i < kSamples; ++i)
    for (u32 colour = 0; colour < 3; ++colour)
      age.pixels[i][colour] = static_cast<float>(i % kWidth / 40 * (colour + 1)) * 1e6f;
  const std::vector<u32> history = history_of(age);
  EXPECT_GT(unevenness(run), 0.2f);
  run.driver.start_burn_in(history);
  EXPECT_GT(unevenness(run), 0.2f);
  run.driver.renew_compensation();
  run.machine.session.run_for(soc::kSecond);  // a frame follows by itself
  EXPECT_LT(unevenness(run), 0.002f);
}

TEST_F(Ageing, TheFirmwareCountsWhatThePanelLivesThrough) {
  std::vector<u32> history;
  {
    Run run;
    run.driver.start_burn_in();
    const host::Surface picture = face(run.driver);
    show_for_hours(run, picture, 4);
    history = run.driver.burn_in.history().words;
    const std::vector<u32> age = history_of(run.machine.pipe.panel.age);
    ASSERT_EQ(history.size(), age.size() + 2);
    for (u32 i = 0; i < age.size(); i += 997) EXPECT_NEAR(history[i], age[i], 0.03 * age[i] + 200) << i;
    EXPECT_NEAR(history[age.size()], 4 * 3600, 60);
  }
  Run next;  // with the same panel
  next.driver.start_burn_in(history);
  EXPECT_EQ(next.driver.burn_in.history().words, history);
}
}  // namespace
