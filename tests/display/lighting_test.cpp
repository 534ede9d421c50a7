// needs: images/dispfw
// Starts of the display, also failed ones, and the moment at which the panel lights up.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/panel_driver.h"
#include "host/text.h"
#include "tests/display/surfaces.h"

namespace {
struct Display : host::DisplayMachine {
  explicit Display(std::string_view boot_arguments = "", std::string_view image = "dispfw")
      : DisplayMachine(image) {
    session.image.patches().set('bArg', boot_arguments);
  }
  void start() { driver.connect(); }
  void configure(const char* key, u32 value) {  // must be called before `start`
    if (!sessions(34).is_connected()) sessions(34).connect();
    EXPECT_EQ(sessions(34)["pyxexpert-service"].set(key, bytes_of(value)), IoStatus::ok);
  }
  bool has_logged(std::string_view text) { return session.syslog.has_line(text); }
  host::Surface white() { return filled(driver, 396, 484, 0xFF'FFFF); }
  bool is_white() const { return pipe.picture.at(395, 483) == 0xFFFFFF; }
};

TEST(Lighting, IsDelayedOnPanelsThatWouldOtherwiseFlash) {
  soc::Time waited[2];
  for (const u32 version : {0, 1}) {
    Display display;
    display.session.boot();
    display.configure("KSF_version", version);
    display.start();
    const u32 swap = display.driver.show({{display.white()}});
    ASSERT_TRUE(display.session.run_until([&] { return display.panel.is_on(); }));
    const soc::Time start = display.chip.now();
    waited[version] = display.driver.wait(swap).time - start;
    EXPECT_TRUE(display.is_white());
    EXPECT_TRUE(display.has_logged("GXV kfp_setup_gated: KSF_version = "));
  }
  EXPECT_LT(waited[0], 50 * soc::kMillisecond);
  EXPECT_GE(waited[1], 129 * soc::kMillisecond);
}

// The firmware calls the host before a frame. Before the host answers, it switches the display off and on and shows
// another picture. The panel's link stays ready, because the firmware does not control it.
TEST(Lighting, IsDelayedWhenTheHostRestartsTheDisplayWithinACall) {
  Display display("gxv_vistub=1");
  display.session.boot();
  display.configure("KSF_version", 1);
  bool restarts = false;
  u32 swap = 0;
  soc::Time start = 0;
  display.driver.link.answer(driver_calls::screen_space, [&] {
    if (std::exchange(restarts, false)) {
      for (const bool on : {false, true}) display.driver.switch_power(on);
      start = display.chip.now();
      swap = display.driver.show({}, 3);
    }
    return 0u;
  });
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({}, 1)).is_shown);
  restarts = true;
  EXPECT_FALSE(display.driver.wait(display.driver.show({}, 2)).is_shown);
  EXPECT_GE(display.driver.wait(swap).time - start, 129 * soc::kMillisecond);
}

// A panel loses its picture when it is switched off. It must show the picture again, whether the host or the firmware
// lights the panel.
TEST(Lighting, PanelShowsAPictureAgainAfterAPowerCycle) {
  for (const bool by_host : {false, true}) {
    Display display;
    display.session.boot();
    display.driver.link.answer(driver_calls::lights_panel, [=] { return by_host; });
    display.start();
    const host::Surface white = display.white();
    EXPECT_TRUE(display.driver.wait(display.driver.show({{white}})).is_shown);
    for (int again = 0; again < 2; ++again) {
      display.driver.switch_power(false);
      display.pipe.picture = {};
      display.driver.switch_power(true);
      display.session.run_for(soc::kSecond / 5);
      const u32 before = display.driver.light_on_count;
      EXPECT_TRUE(display.driver.wait(display.driver.show({{white}})).is_shown);
      EXPECT_TRUE(display.is_white());
      display.session.run_for(soc::DisplayPipe::kFramePeriod);
      EXPECT_EQ(display.driver.light_on_count, by_host ? 0 : before + 1);
    }
  }
}

TEST(Lighting, RestoresTheBrightnessAfterThePanelWasSwitchedOff) {
  constexpr u32 k300Nits = 492, kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  for (const bool by_host : {false, true}) {
    Display display;
    display.session.boot();
    display.driver.link.answer(driver_calls::lights_panel, [=] { return by_host; });
    display.start();
    display.driver.link.call(host_calls::set_fixed_point, kBrightness, 300u << 16);
    for (int again = 0; again < 2; ++again) {
      EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
      EXPECT_TRUE(display.session.run_until([&] { return display.panel.brightness() == k300Nits; }))
          << by_host << again;
      for (const bool on : {false, true}) display.driver.switch_power(on);
    }
  }
}

// When the panel was switched off and on, its memory contains no picture. If the panel lit up before the next frame, the
// wearer would see a flash.
TEST(Lighting, BrightnessChangeDoesNotLightAnEmptyPanel) {
  constexpr u32 kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  Display display;
  display.session.boot();
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  host::PanelDriver driver(display);
  u32 nits = 100;
  const auto change_brightness = [&] {
    display.driver.link.call(host_calls::set_fixed_point, kBrightness, ++nits << 16);
  };
  for (int again = 0; again < 3; ++again) {
    for (const bool on : {false, true}) display.driver.switch_power(on);
    change_brightness();
    const soc::MipiPanel& panel = display.panel;
    ASSERT_TRUE(display.session.run_until([&] { return panel.is_on() && panel.brightness(); }));
    // The host switches only the panel off and on, and changes the brightness while the panel starts.
    EXPECT_EQ(driver.set_power(false), IoStatus::ok);
    for (u32 i = 0; i < 20; ++i) display.chip.schedule_after(i * 5 * soc::kMillisecond, change_brightness);
    EXPECT_EQ(driver.set_power(true), IoStatus::ok);
    display.session.run_for(soc::kSecond / 5);
    EXPECT_NE(panel.brightness(), 0u);
  }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// The host requests power for the panel while it is still being switched off. The brightness is changing at that moment.
TEST(Lighting, EarlierBrightnessDoesNotLightARestartedPanel) {
  Display display;
  display.session.boot();
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  host::PanelDriver driver(display);
  EXPECT_EQ(driver.ramp_brightness(500, 1), IoStatus::ok);
  bool has_power = false;
  display.chip.schedule_after(50 * soc::kMillisecond, [&] {
    EXPECT_EQ(driver.set_power(true), IoStatus::ok);
    has_power = true;
  });
  EXPECT_EQ(driver.set_power(false), IoStatus::ok);
  const soc::MipiPanel& panel = display.panel;
  ASSERT_TRUE(display.session.run_until([&] { return has_power && panel.is_on(); }));
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(panel.brightness(), 0u);
  EXPECT_TRUE(display.session.run_until([&] { return panel.brightness() != 0; }));
}

// The host may change the brightness faster than the panel can follow.
TEST(Lighting, PanelReachesTheLastRequestedBrightnessAfterFastChanges) {
  constexpr u32 kChanges = 600;
  Display display("", "tests/display/slow_light");
  display.session.boot();
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  const auto set = [&](const auto& call, GXV::RuntimeProperty property, u32 value) {
    display.driver.link.call(call, static_cast<u32>(property), value);
  };
  for (u32 i = 1; i <= kChanges; ++i) {
    set(host_calls::set_fixed_point, GXV::RuntimeProperty::brightnessLevel, i << 16);
    set(host_calls::set_fixed_point, GXV::RuntimeProperty::brightnessLevelMA, i << 16);
    set(host_calls::set_uint32, GXV::RuntimeProperty::brightnessLevelIDAC, i);
  }
  display.session.run_for(soc::kSecond);
  EXPECT_EQ(display.panel.brightness(), kChanges);
  for (const char* const level : {"nits 600", "current 600"}) EXPECT_TRUE(display.has_logged(level)) << level;
}

// The coprocessor may go to sleep while the panel is being switched. The panel's supplies must still be switched in the
// right order.
TEST(Lighting, CoprocessorSleepDoesNotDisturbThePanelsPowerSequence) {
  Display display;
  display.session.boot();
  display.start();
  const host::Surface white = display.white();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{white}})).is_shown);
  for (const u32 microseconds : {0, 50, 100, 200, 400, 700, 1000, 1500, 2000, 2500, 3000, 8000, 60'000})
    for (const bool on : {false, true}) {
      SCOPED_TRACE(host::print("%u us after it is switched %s", microseconds, on ? "on" : "off"));
      display.driver.switch_power(on);
      display.session.run_for(microseconds * soc::kMicrosecond);
      display.session.management.request_power(KSQ_POWER_SLEEP);
      ASSERT_TRUE(display.session.run_until([&] { return display.chip.core.is_off(); }));
      display.session.run_for(soc::kSecond / 10);
      display.chip.start(chip::kRamAddress);
      ASSERT_TRUE(display.session.run_until(display.session.is_up));
      EXPECT_TRUE(display.session.run_until([&] { return display.panel.is_powered() == on; }));
      display.pipe.picture = {};
      if (!on) continue;
      EXPECT_TRUE(display.driver.wait(display.driver.show({{white}})).is_shown);
      EXPECT_TRUE(display.panel.is_on() && display.is_white());
    }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// Pictures are already processed while the panel's supply starts, but the panel is only lit afterwards.
TEST(Lighting, WaitsForThePanelsSupply) {
  Display display("", "tests/display/television");
  display.session.boot();
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  EXPECT_TRUE(display.is_white());
  const soc::Time before = display.chip.now();
  EXPECT_LT(before, 200 * soc::kMillisecond);
  EXPECT_EQ(display.driver.light_on_count, 0u);
  EXPECT_TRUE(display.session.run_until([&] { return display.driver.light_on_count == 1; }));
  EXPECT_GE(display.chip.now(), 300 * soc::kMillisecond);
}

TEST(DisplayStartup, ReportsTheConfiguredBitsPerPixel) {
  constexpr u32 kAverage = 36, kMax = 37;
  Display display;
  display.session.boot();
  display.configure("max-avg-bpp", 8 << 16);
  display.configure("max-peak-bpp", 12 << 16);
  display.start();
  EXPECT_EQ(display.driver.link.call(host_calls::get_fixed_point, kAverage), 8u << 16);
  EXPECT_EQ(display.driver.link.call(host_calls::get_fixed_point, kMax), 12u << 16);
}

// After a failed start, everything must be switched off, so that the host can start the display again.
TEST(DisplayStartup, SwitchesEverythingOffIfItFails) {
  Display display;
  display.session.boot();
  display.pipe.compensation.is_stuck = true;
  EXPECT_EQ(display.boot_loader.start_display(), IoStatus::error);
  for (const char* const line : {"GXV: deviceEnabledAtBoot? 0", "start_pipe: did power on failed",
                                 "start_hardware_ignix_gated(): start_hardware_root failed",
                                 "src/UnifiedPipeline ERROR: DRIVER DIDN'T LOAD (start_hardware() failed.)"})
    EXPECT_TRUE(display.has_logged(line)) << line;

  display.pipe.compensation.is_stuck = false;
  EXPECT_EQ(display.boot_loader.start_display(), IoStatus::ok);
  display.start();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  EXPECT_TRUE(display.is_white());
}

TEST(DisplayStartup, SucceedsIfTheHostFirstForbidsAndThenAllowsIt) {
  Display display;
  display.session.boot();
  display.driver.link.answer(driver_calls::may_start, [] { return false; });
  EXPECT_THROW(display.driver.connect(), std::runtime_error);
  EXPECT_FALSE(display.driver.link.state().has_timings);
  display.driver.link.answer(driver_calls::may_start, [] { return true; });
  display.driver.connect_host_driver();
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  EXPECT_TRUE(display.is_white());
}

TEST(DisplayStartup, SwapsStillCompleteIfNoDisplayWasFound) {
  Display display;
  display.session.image.patches().set('dspI', ~0u);
  display.session.boot();
  display.start();
  u32 pictures = 0;
  display.pipe.on_picture = [&](const soc::Picture&) { ++pictures; };
  for (u32 colour = 1; colour <= 20; ++colour)
    EXPECT_TRUE(display.driver.wait(display.driver.show({}, colour)).is_shown);
  EXPECT_EQ(pictures, 0u);
}

TEST(DisplayStartup, LeavesThePowerToTheHostIfABootArgumentRequestsIt) {
  Display display("gxv_handle_power=0 gxv_vistub=1");
  display.session.boot();
  display.start();
  display.driver.switch_power(false);
  EXPECT_TRUE(display.driver.wait(display.driver.show({{display.white()}})).is_shown);
  EXPECT_TRUE(display.is_white());
}
}  // namespace
