// needs: images/hubfw images/sensefw_wx74 images/dispfw
// The images of a watch side by side, as long as somebody wears it.
#include "host/watch.h"

#include <gtest/gtest.h>

#include <random>

namespace {
struct WatchTest : testing::Test {
  WatchTest() {
    watch.boot();
    watch.use();
  }

  // Looks twice a second.
  template <typename Condition>
  bool comes_true(double seconds, Condition holds) {
    for (; seconds > 0; seconds -= 0.5) {
      if (holds()) return true;
      watch.run_for(500 * soc::kMillisecond);
    }
    return holds();
  }

  void expect_crown_is_felt() {
    const u32 felt = watch.detents_felt();
    watch.turn_crown(felt % 2 ? 90 : -90, 0.5);
    watch.run_for(50 * soc::kMillisecond);
    EXPECT_GE(watch.detents_felt(), felt + 3)
        << "of four or five; the first one may show that the other side is new";
  }
  void expect_brightness_follows() {
    const bool is_dark = watch.hub.board.environment.light.lux < 100;
    watch.set_light(is_dark ? 530 : 30);
    const double wanted = is_dark ? 85 : 16.5;
    EXPECT_TRUE(comes_true(8, [&] { return std::abs(watch.brightness() - wanted) < 2; }))
        << watch.brightness() << " nits instead of " << wanted;
  }
  void expect_pulse_is_right() {
    watch.pulse = watch.pulse < 70 ? 80 : 62;
    EXPECT_TRUE(comes_true(30, [&] { return std::abs(watch.heart_rate.beats_per_minute - watch.pulse) < 4; }))
        << +watch.heart_rate.beats_per_minute << " instead of " << watch.pulse;
  }

  host::Watch watch{{"hubfw", "sensefw_wx74", "dispfw"}};
};

// Each image starts again in the middle of something, while the hosts are slow or asleep.
TEST_F(WatchTest, GoesOnWhicheverImageStartsAgain) {
  std::mt19937 random(1);
  const auto up_to = [&](soc::Time most) {
    return std::uniform_int_distribution<soc::Time>(0, most)(random);
  };
  host::Machine* const sensing = watch.sensing.get();
  host::Machine* const display = watch.display.get();
  for (host::Machine* const machine : {sensing, display, static_cast<host::Machine*>(&watch.hub)}) {
    SCOPED_TRACE(machine == sensing ? "sensing" : machine == display ? "display" : "always-on");
    watch.sensing->host.sleep_for(up_to(300 * soc::kMillisecond));
    watch.hub.driver.stop();
    watch.turn_crown(30, 0.2);
    watch.run_for(up_to(100 * soc::kMillisecond));
    watch.restart(*machine);
    watch.hub.driver.start();
    watch.run_for(up_to(300 * soc::kMillisecond));
    watch.use(*machine);
    expect_crown_is_felt();
    expect_brightness_follows();
    if (machine != display) expect_pulse_is_right();
  }
}
}  // namespace
