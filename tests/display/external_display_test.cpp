// A display that can be unplugged, behind the display pipe: the host hears of it, chooses a mode, and sees pictures.
#include <gtest/gtest.h>

#include "host/display/av_session.h"
#include "host/display/machine.h"

namespace {
constexpr u32 kTiming = 1000 + 396;  // as tests/display/television has them

struct ExternalDisplay : testing::Test, host::DisplayMachine {
  ExternalDisplay() : DisplayMachine("tests/display/television") {
    constexpr u32 kBehindExternalLink = 0x200'0001;
    session.image.patches().set('role', kBehindExternalLink);
    session.boot();
    sessions(36).connect();
  }
  void plug(bool on) {
    constexpr u32 kWake = 10, kSleep = 11;
    host::AvSession(sessions(36), "pyxav-controller-zorc", 1).ask(on ? kWake : kSleep, 16);
    session.run_for(soc::kSecond / 10);
  }
  u32 colour() {
    return static_cast<u32>(driver.registry.shown.at("ColorElements").members.at(0)["ID"].number);
  }
  HostCode set_mode(u32 timing) {
    return driver.link.call(host_calls::set_digital_out_mode, colour(), timing);
  }
  void force_next_mode() {
    constexpr u32 kNextModeIsForced = 12;
    EXPECT_EQ(driver.link.call(host_calls::set_parameters, kNextModeIsForced, {}, 0), HostCode());
  }
  bool shows_pictures() {
    const host::Surface white = driver.allocate(396, 484);
    for (u32 y = 0; y < 484; ++y)
      for (u32 x = 0; x < 396; ++x) white.pixel(x, y) = ~0u;
    pipe.picture = {};
    return driver.wait(driver.show({{white}})).is_shown && pipe.picture.at(395, 483) == 0xFFFFFF;
  }
};

TEST_F(ExternalDisplay, TellsTheHostWhatThePipeCanMakeOfIt) {
  plug(true);
  driver.connect();
  EXPECT_EQ(driver.plug_news, std::vector{true});
  const auto& shown = driver.registry.shown;
  std::vector<u64> widths;
  for (const auto& timing : shown.at("TimingElements").members)
    widths.push_back(timing["HorizontalAttributes"]["Active"].number);
  EXPECT_EQ(widths, (std::vector<u64>{396, 576}));
  EXPECT_EQ(shown.at("DisplayAttributes")["ProductAttributes"]["ProductName"].text, "LG TV");
  EXPECT_EQ(shown.at("GXVUUID").text, shown.at("EDID UUID").text);

  plug(false);
  EXPECT_EQ(driver.plug_news, (std::vector{true, false}));
  EXPECT_FALSE(shown.contains("TimingElements") || shown.contains("GXVUUID"));
}

TEST_F(ExternalDisplay, ShowsPicturesInTheModeThatTheHostChooses) {
  driver.connect();
  for (const bool is_first : {true, false}) {
    SCOPED_TRACE(is_first);
    plug(true);
    EXPECT_EQ(set_mode(7), HostCode(GXV_REFUSED));
    EXPECT_EQ(set_mode(kTiming), HostCode());
    EXPECT_EQ(driver.figures["DisplayWidth"], 396u);
    EXPECT_EQ(driver.figures["DPTimingModeId"], kTiming);
    EXPECT_TRUE(shows_pictures());
    const soc::Time before = chip.now();
    EXPECT_EQ(set_mode(kTiming), HostCode());
    EXPECT_LT(chip.now() - before, 10 * soc::kMillisecond);  // nothing goes dark
    force_next_mode();
    EXPECT_EQ(set_mode(kTiming), HostCode());
    EXPECT_GT(chip.now() - before, 200 * soc::kMillisecond);
    EXPECT_TRUE(shows_pictures());

    driver.switch_power(false);
    driver.switch_power(true);
    session.run_for(soc::kSecond / 10);
    EXPECT_TRUE(shows_pictures());
    plug(false);
    EXPECT_FALSE(driver.is_on);
    EXPECT_FALSE(driver.figures.contains("DisplayWidth"));
  }
}

TEST(BuiltInDisplay, HasNoModesToChooseFrom) {
  host::DisplayMachine machine("tests/display/television");
  machine.session.boot();
  machine.driver.connect();
  EXPECT_EQ(machine.driver.link.call(host_calls::set_digital_out_mode, 1, 1), HostCode(GXV_UNSUPPORTED));
}
}  // namespace
