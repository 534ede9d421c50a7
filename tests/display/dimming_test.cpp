// needs: images/dispfw
// While a dark video is shown, the backlight is dimmed and the pixels are made brighter, so that the picture looks the
// same.
#include <gtest/gtest.h>

#include <cmath>

#include "display/blocks/dimming/record.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/painter.h"

namespace {
using GXV::RuntimeProperty;

struct Dimming : testing::Test {
  Dimming() {
    machine.session.boot();
    machine.sessions(34).connect();
    constexpr u32 kIsLcd = 1;
    const auto bytes = std::as_bytes(std::span(&kIsLcd, 1));
    EXPECT_EQ(machine.sessions(34)["pyxexpert-service"].set("lcd-panel", bytes), IoStatus::ok);
    driver.connect();
    EXPECT_EQ(driver.link.call(host_calls::set_fixed_point,
                               static_cast<u32>(RuntimeProperty::brightnessLevel), 650u << 15),
              CallStatus());
  }
  // Shows a grey picture and returns how much light its pixels transmit, from 0 to 1.
  double show(u32 format) {
    const auto grey = [](u32, u32) { return host::Colour{0.4f, 0.4f, 0.4f}; };
    const host::Surface surface = host::paint(driver, {.format = format, .width = 396, .height = 484}, grey);
    for (u32 i = 0; i < 4; ++i) driver.wait(driver.show({{surface}}));
    const double value = (machine.pipe.picture.at(200, 200) >> 8 & 0xFF) / 255.0;
    return std::pow((value + 0.055) / 1.055, 2.4);
  }
  double behind() { return driver.numbers["GXVTestBacklightDimValue"] / 65536.0; }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST_F(Dimming, DimsTheBacklightBehindDarkVideos) {
  const double light = show('420v'), usual = behind();
  EXPECT_GT(usual, 0.1);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean,
                             static_cast<u32>(RuntimeProperty::requestPixelBacklightModulation), true),
            CallStatus());
  EXPECT_NEAR(show('BGRA'), light, 0.01);  // graphics are not dimmed
  EXPECT_EQ(behind(), usual);
  const double stronger = show('420v');
  EXPECT_GT(stronger, 2.5 * light);
  EXPECT_NEAR(stronger * behind(), light * usual, 0.02 * light * usual);
}

TEST_F(Dimming, UsesTheBrightnessCurveOfTheHost) {
  constexpr u32 kSettings = 20;
  const double light = show('BGRA');
  PCCConfigRecord record;
  EXPECT_EQ(driver.get_record(kSettings, record), CallStatus());
  record.has_luma = 1;
  for (u32 i = 0; i < std::size(record.luma); ++i) {
    const double octave = i / 32, at = i < 32 ? i / 2048.0 : std::exp2(octave - 7) * (1 + i % 32 / 32.0);
    record.luma[i] = static_cast<u32>(std::min(2 * at, 1.0) * 0x3'FFFF);
  }
  record.last_luma = 0x4'0000;
  EXPECT_EQ(driver.set_record(kSettings, record), CallStatus());
  EXPECT_NEAR(show('BGRA'), 2 * light, 0.01);
}

TEST_F(Dimming, ChangesThePixelsGammaOnlyInDarkSurroundings) {
  // IDs of runtime properties. The surroundings are dark if the ambient light is at most `kDarkUpTo`.
  constexpr u32 kAmbientLight = 34, kGamma = 124, kDarkUpTo = 125;
  const double light = show('BGRA');
  const auto set = [&](u32 property, u32 value) {
    EXPECT_EQ(driver.link.call(host_calls::set_fixed_point, property, value), CallStatus());
  };
  set(kGamma, 0x2'0000);
  // `kDarkUpTo` is not set yet, so the surroundings never count as dark.
  EXPECT_NEAR(show('BGRA'), light, 0.01);
  set(kAmbientLight, 500 << 16);
  set(kDarkUpTo, 1'000 << 16);
  set(kGamma, 0x1'0000);
  EXPECT_NEAR(show('BGRA'), light, 0.01);
  set(kGamma, 0x2'0000);
  EXPECT_NEAR(show('BGRA'), std::sqrt(light), 0.01);
  set(kAmbientLight, 20'000 << 16);
  EXPECT_NEAR(show('BGRA'), light, 0.01);
}
}  // namespace
