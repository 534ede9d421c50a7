// An external display that is connected to the display pipe and can be unplugged. The host is notified when it is
// plugged in, selects a mode, and shows pictures.
#include <gtest/gtest.h>

#include "display/av/link/link_record.h"
#include "host/display/av_session.h"
#include "host/display/display_preset.h"
#include "host/display/machine.h"
#include "host/display/property.h"

namespace {
constexpr u32 kTiming = 1000 + 396;      // ID of the television's mode with a width of 396 pixels
constexpr u32 kUnreliable = 1000 + 400;  // ID of a mode whose link only starts once

struct ExternalDisplay : testing::Test, host::DisplayMachine {
  ExternalDisplay() : DisplayMachine("tests/display/television") {
    constexpr u32 kBehindExternalLink = 0x200'0001;
    session.image.patches().set('role', kBehindExternalLink);
    session.boot();
    for (const u32 endpoint : {36, 39}) sessions(endpoint).connect();
  }
  void plug(bool on) {
    constexpr u32 kWake = 10, kSleep = 11;
    host::AvSession(sessions(36), "pyxav-controller-zorc", 1).command(on ? kWake : kSleep, 16);
    session.run_for(soc::kSecond / 10);
  }
  u32 colour() {
    return static_cast<u32>(driver.registry.shown.at("ColorElements").members.at(0)["ID"].number);
  }
  CallStatus set_mode(u32 timing) {
    return driver.link.call(host_calls::set_digital_out_mode, colour(), timing);
  }
  void force_next_mode() {
    constexpr u32 kForceNextModeChange = 12;
    EXPECT_EQ(driver.link.call(host_calls::set_parameters, kForceNextModeChange, {}, 0), CallStatus());
  }
  bool shows_pictures(u32 width = 396, u32 height = 484) {
    const host::Surface dots = driver.allocate(width, height);
    const auto colour = [](u32 x, u32 y) { return (x * 7 + y * 13) % 5 ? 0u : 0xFF'FFFFu; };
    for (u32 y = 0; y < height; ++y)
      for (u32 x = 0; x < width; ++x) dots.pixel(x, y) = 0xFF00'0000 | colour(x, y);
    pipe.picture = {};
    if (!driver.wait(driver.show({{dots}})).is_shown) return false;
    if (pipe.picture.width != width || pipe.picture.height != height) return false;
    for (u32 y = 0; y < height; ++y)
      for (u32 x = 0; x < width; ++x)
        if (pipe.picture.at(x, y) != colour(x, y)) return false;
    return true;
  }
};

TEST_F(ExternalDisplay, ReportsOnlyTheModesThatThePipeSupports) {
  plug(true);
  driver.connect();
  EXPECT_EQ(driver.plug_events, std::vector{true});
  const auto& shown = driver.registry.shown;
  std::vector<u64> widths;
  for (const auto& timing : shown.at("TimingElements").members)
    widths.push_back(timing["HorizontalAttributes"]["Active"].number);
  EXPECT_EQ(widths, (std::vector<u64>{396, 576, 400}));
  EXPECT_EQ(shown.at("DisplayAttributes")["ProductAttributes"]["ProductName"].text, "LG TV");
  EXPECT_EQ(shown.at("GXVUUID").text, shown.at("EDID UUID").text);

  plug(false);
  EXPECT_EQ(driver.plug_events, (std::vector{true, false}));
  EXPECT_FALSE(shown.contains("TimingElements") || shown.contains("GXVUUID"));
}

TEST_F(ExternalDisplay, ShowsPicturesInTheSelectedMode) {
  driver.connect();
  for (const bool is_first : {true, false}) {
    SCOPED_TRACE(is_first);
    EXPECT_FALSE(chip.power_manager.is_on(chip::kDisplayPipePowerRegister));
    plug(true);
    EXPECT_EQ(set_mode(7), CallStatus(GXV_REFUSED));
    EXPECT_EQ(set_mode(kTiming), CallStatus());
    EXPECT_EQ(driver.numbers["DisplayWidth"], 396u);
    EXPECT_EQ(driver.numbers["DPTimingModeId"], kTiming);
    EXPECT_EQ(host::AvSession(sessions(39), "pyxav-device-zorc", 1).property("Link")["Video"]["Mode"].text,
              "Slave");  // the display follows the clock of the pipe
    EXPECT_TRUE(shows_pictures());
    const soc::Time before = chip.now();
    EXPECT_EQ(set_mode(kTiming), CallStatus());
    // The mode is already set, so the display stays on.
    EXPECT_LT(chip.now() - before, 10 * soc::kMillisecond);
    force_next_mode();
    EXPECT_EQ(set_mode(kTiming), CallStatus());
    EXPECT_GT(chip.now() - before, 200 * soc::kMillisecond);
    EXPECT_TRUE(shows_pictures());
    EXPECT_EQ(set_mode(7).code, 6u);  // an unsupported mode is refused, and the current one stays
    EXPECT_TRUE(shows_pictures());

    driver.switch_power(false);
    driver.switch_power(true);
    session.run_for(soc::kSecond / 10);
    EXPECT_TRUE(shows_pictures());
    plug(false);
    EXPECT_FALSE(driver.is_on);
    EXPECT_FALSE(driver.numbers.contains("DisplayWidth"));
  }
}

TEST_F(ExternalDisplay, GetsThePipesGeneralSettingsWhenFirstConnected) {
  constexpr u64 kGeneralSetting = 0x40010, kComponentOrder = 0x48028;
  driver.connect();  // the pipe loses its power, because no display is connected
  plug(true);
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_TRUE(shows_pictures());
  EXPECT_EQ(pipe.get(kGeneralSetting), 0xFFF2u);
  EXPECT_EQ(pipe.get(kComponentOrder), 0x2400u);
}

TEST_F(ExternalDisplay, KeepsItsPowerUntilTheLastFrameOfThePreviousRunEnds) {
  constexpr u64 kPipeStatusRegister = 0x45004;
  driver.connect();
  for (const bool may_start : {true, false}) {
    plug(true);
    EXPECT_EQ(set_mode(kTiming), CallStatus());
    EXPECT_TRUE(shows_pictures());
    driver.show({}, 1);
    ASSERT_TRUE(session.run_until([&] { return pipe.get(kPipeStatusRegister) != 0; }));
    driver.reset_connection();
    session.boot();
    for (const u32 endpoint : {35, 36, 39}) sessions(endpoint).connect();
    EXPECT_EQ(boot_loader.start_display(), IoStatus::ok);
    driver.link.open();
    driver.link.answer(driver_calls::may_start, [=] { return may_start; });
    EXPECT_EQ(driver.link.call(host_calls::start_tarmac_gated), may_start);
  }
}

TEST_F(ExternalDisplay, HasNoPowerInDebugInformationUntilItHasAMode) {
  driver.connect();
  bool has_power = false;
  driver.link.answer(driver_calls::debug_information, [&](u64, u64 address, u32 length, bool) {
    const host::Property state = host::read_property(session.memory.at(address, length).bytes);
    has_power = state["GXV power info"]["GXV power info panel"].number != 0;
    return true;
  });
  const auto reports_power = [&] {
    EXPECT_TRUE(driver.link.call(host_calls::writeDebugInfo, 0));
    return has_power;
  };
  EXPECT_FALSE(reports_power());
  plug(true);
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_TRUE(reports_power());
}

// Another program of the host, such as a test of the link, starts the link before the host's driver has selected a mode.
TEST_F(ExternalDisplay, IgnoresItsLinkUntilItHasAMode) {
  constexpr u32 kPrepare = 8, kStart = 9, kSetTiming = 25, kSetColour = 26;
  sessions(41).connect();
  plug(true);
  driver.connect();
  host::AvSession link(sessions(41), "pyxav-video-interface-zorc", 1);
  const auto run = [&](u32 command, u32 size, u32 direction_slot, u64 id = 0) {
    link.command(command, size, [=](AVRecord& fields) {
      if (id) fields.set(1, id);
      fields.set(direction_slot, u8{3});
    });
  };
  run(kSetTiming, 0x30, 0, kTiming);
  run(kSetColour, 0x30, 0, colour());
  for (const u32 step : {kPrepare, kStart}) run(step, 0x120, 16);
  session.run_for(soc::kSecond / 10);
  EXPECT_FALSE(chip.power_manager.is_on(chip::kDisplayPipePowerRegister));
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_TRUE(shows_pictures());
}

TEST_F(ExternalDisplay, KeepsItsModeIfAnotherOneFails) {
  plug(true);
  driver.connect();
  EXPECT_EQ(set_mode(kUnreliable), CallStatus());
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_EQ(set_mode(kUnreliable), CallStatus(GXV_REFUSED));
  EXPECT_TRUE(shows_pictures());
  // If the first mode fails, the host can select another one.
  plug(false);
  plug(true);
  EXPECT_EQ(set_mode(kUnreliable), CallStatus(GXV_REFUSED));
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_TRUE(shows_pictures());
  EXPECT_EQ(driver.plug_events, (std::vector{true, false, true}));
}

// If the link fails when the display is switched on, the display counts as unplugged until it is plugged in again.
TEST_F(ExternalDisplay, WorksAgainAfterAFailedStartAndReplugging) {
  plug(true);
  driver.connect();
  EXPECT_EQ(set_mode(kUnreliable), CallStatus());
  for (const bool on : {false, true}) driver.switch_power(on);
  session.run_for(soc::kSecond / 10);
  EXPECT_EQ(driver.plug_events, (std::vector{true, false}));
  plug(false);
  plug(true);
  EXPECT_EQ(driver.plug_events, (std::vector{true, false, true}));
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_TRUE(shows_pictures());
}

TEST_F(ExternalDisplay, DoesNotSupportSelfRefresh) {
  constexpr u32 kStaysOn = 128;
  plug(true);
  driver.connect();
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kStaysOn, true), CallStatus(GXV_UNSUPPORTED));
  EXPECT_FALSE(driver.link.call(host_calls::get_boolean, kStaysOn));
  for (const bool on : {false, true})
    driver.link.call(host_calls::set_power_state_gated, on, true, Out<u32>{nullptr});
  session.run_for(soc::kSecond / 10);
  EXPECT_TRUE(shows_pictures());
}

TEST_F(ExternalDisplay, SwitchesBetweenModesOfDifferentSizes) {
  constexpr u32 kLarge = 1000 + 576;
  plug(true);
  driver.connect();
  for (int again = 0; again < 2; ++again)
    for (const auto& [timing, width, height] : {std::tuple{kLarge, 576u, 640u}, {kTiming, 396, 484}}) {
      EXPECT_EQ(set_mode(timing), CallStatus());
      EXPECT_EQ(driver.link.call(host_calls::display_width), width);
      EXPECT_EQ(driver.link.call(host_calls::find_display_height), height);
      EXPECT_TRUE(shows_pictures(width, height));
    }
}

// The link is already running when the display is found, as after a restart of the firmware. Its mode differs from the
// last mode of the pipe.
TEST_F(ExternalDisplay, TakesOverTheModeOfARunningLink) {
  constexpr u32 kStartLink = 23, kGetLinkData = 25, kSize = 320;
  constexpr u32 kLarge = 1000 + 576;
  sessions(40).connect();
  plug(true);
  driver.connect();
  host::AvSession service(sessions(40), "pyxav-service-zorc", 1);
  EXPECT_EQ(set_mode(kLarge), CallStatus());
  const auto link =
      service.command(kGetLinkData, kSize, [](AVRecord& fields) { fields.set(18, u32{kAvVideo}); })
          .get<LinkRecord>(0);
  EXPECT_EQ(set_mode(kTiming), CallStatus());
  plug(false);
  service.command(kStartLink, kSize, [&](AVRecord& fields) { fields.set(0, link); });
  plug(true);
  EXPECT_TRUE(shows_pictures(576, 640));
}

TEST_F(ExternalDisplay, StaysOffWhenTheHostChangesItsMode) {
  plug(true);
  driver.connect();
  const auto has_link = [&] {
    return !host::AvSession(sessions(39), "pyxav-device-zorc", 1).property("Link")["Video"].members.empty();
  };
  for (const auto switch_display : {&host::DisplayDriver::switch_power, &host::DisplayDriver::enable}) {
    EXPECT_EQ(set_mode(kTiming), CallStatus());
    (driver.*switch_display)(false);
    EXPECT_EQ(set_mode(kTiming + 180), CallStatus());
    EXPECT_FALSE(has_link());
    (driver.*switch_display)(true);
    session.run_for(soc::kSecond / 10);
    EXPECT_TRUE(shows_pictures(576, 640));
  }
}

// The boot loader receives all modes that the display supports.
TEST_F(ExternalDisplay, UsesTheModeThatTheBootLoaderHasSelected) {
  EXPECT_EQ(boot_loader.start_display(), IoStatus::ok);
  plug(true);
  const auto timings = boot_loader.modes<BootTimingMode>(kBootGetTimingModes);
  const auto colours = boot_loader.modes<BootColourMode>(kBootGetColourModes);
  const auto wanted = std::ranges::find(timings, 576u, &BootTimingMode::width);
  ASSERT_TRUE(wanted != timings.end() && !colours.empty());
  const BootRequestHeader request{kBootGetTimingModes, sizeof request};
  const auto cut = sessions(35)["disp0-service"].command(kBootRequestPacketType, bytes_of(request),
                                                         static_cast<u32>(12 + 24 * timings.size() - 1));
  EXPECT_EQ(cut.status, IoStatus::bad_argument);
  EXPECT_TRUE(cut.data.empty());
  EXPECT_EQ(boot_loader.request(kBootSetMode, BootDisplayModes{*wanted, colours[0]}), IoStatus::ok);
  driver.connect();
  EXPECT_TRUE(shows_pictures(wanted->width, wanted->height));
}

TEST_F(ExternalDisplay, DoesNotUseTheLastModeOfTheBuiltInDisplay) {
  plug(true);
  driver.connect();
  const auto widths = [&] {
    std::vector<u32> found;
    for (const auto& mode : boot_loader.modes<BootTimingMode>(kBootGetTimingModes))
      found.push_back(mode.width);
    return found;
  };
  const auto before = widths();
  ASSERT_NE(before.front(), 576u);
  driver.product[DisplayPreset::kProductDataKey] =
      host::encode_display_preset({.width = 576, .height = 640, .rate = 60 << 16}, 1);
  EXPECT_EQ(widths(), before);
}

TEST(BuiltInDisplay, HasNoSelectableModes) {
  host::DisplayMachine machine("tests/display/television");
  machine.session.boot();
  machine.driver.connect();
  EXPECT_EQ(machine.driver.link.call(host_calls::set_digital_out_mode, 1, 1), CallStatus(GXV_UNSUPPORTED));
}
}  // namespace
