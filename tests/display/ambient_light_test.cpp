// needs: images/dispfw images/hubfw
// The display adapts its brightness to the light that the always-on processor measures, also while the host sleeps.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "display/ambient_light/commands.h"
#include "host/co_simulation.h"
#include "host/display/machine.h"
#include "host/hub/machine.h"
#include "hub/application/protocol.h"
#include "hub/links/display/protocol.h"
#include "hub/sensors/samples.h"

namespace {
using namespace LTQ;
constexpr u32 kLinkMemory = 32768;

struct Watch : testing::Test {
  Watch() {
    simulation.to(hub.session).connect(display.chip.link(3).peer, hub.chip.link(3).peer);
    const host::Buffer memory = display.session.memory.allocate(kLinkMemory);
    simulation.to(hub.session).share_memory(memory.address, kLinkMemory);
    display.session.image.patches().set('bevA', memory.address);
    display.session.image.patches().set('bevS', kLinkMemory);
    hub.session.start();
    display.boot();
    EXPECT_TRUE(simulation.run_until([&] { return hub.session.is_up(); }));
    host::HubService& control = hub.driver.service("pyx-control");
    EXPECT_EQ(control.set(kDisplayLinkMemory, DisplayLinkMemory{memory.address, kLinkMemory}), IoStatus::ok);
    EXPECT_EQ(control.set(kDisplayLinkEnable, u8{1}), IoStatus::ok);
    simulation.run_for(100 * soc::kMillisecond);
    display.sessions(42).connect();
  }

  const host::DisplaySession& brightness() { return display.sessions(42)["ltqroot-service"]; }
  double nits() { return static_cast<double>(brightness().property("CurrentBrightness").number) / 65536; }

  void start_sensor() {
    constexpr u32 kCalibration = 11, kCrosstalkId = 0x162E, kTells = 232;
    host::HubService& light = hub.driver.service("als");
    EXPECT_EQ(light.set(kCalibration, sensor.calibration()), IoStatus::ok);
    EXPECT_EQ(light.set(kReportInterval, u16{100}), IoStatus::ok);
    const u32 tells[] = {kCrosstalkId, static_cast<u32>(ServiceOperation::set), kTells, 1};
    EXPECT_EQ(hub.driver.service("HMXApp").command(kForwardRequest, bytes_of(tells)).status, IoStatus::ok);
  }

  host::DisplayMachine display;
  host::HubMachine hub;
  host::CoSimulation simulation{display.session, hub.session};
  soc::Ct836& sensor = hub.board.environment.light;
};

TEST_F(Watch, AdaptsItsBrightnessToTheAmbientLight) {
  constexpr u32 kAlwaysOn = 1;
  EXPECT_EQ(brightness().command(kLTQCommandAOTState, bytes_of(kAlwaysOn)).status, IoStatus::ok);
  sensor.lux = 5;
  start_sensor();
  simulation.run_for(3 * soc::kSecond);
  EXPECT_NEAR(nits(), 4.4, 0.5);
  sensor.lux = 530;
  simulation.run_for(2 * soc::kSecond);
  EXPECT_NEAR(nits(), 85, 1);
  sensor.lux = 30;
  simulation.run_for(5 * soc::kSecond);
  EXPECT_NEAR(nits(), 16.5, 1);
}

struct WatchWithOwnLight : Watch {
  WatchWithOwnLight() {
    constexpr u32 kAlwaysOn = 1, kCalibrationLevel = 1000;
    display.driver.connect();
    EXPECT_EQ(brightness().command(kLTQCommandAOTState, bytes_of(kAlwaysOn)).status, IoStatus::ok);
    const LightStatisticsRecord record{.rectangles_used = 1,
                                       .calibration_dbv = kCalibrationLevel,
                                       .weights = {10 << 16},
                                       .colours = {54, 183, 19},
                                       .rectangles = {{100, 100, 10, 20}}};
    EXPECT_EQ(brightness().command(kLTQCommandALSSConfig, bytes_of(record)).status, IoStatus::ok);
    EXPECT_EQ(brightness().command(kLTQCommandALSSEnable).status, IoStatus::ok);
    sensor.lux = 230;
    start_sensor();
  }
  u16 measure() {
    simulation.run_for(500 * soc::kMillisecond);
    return Reader(hub.driver.service("als").reports.back().data).read<HMX_light_sample>().lux;
  }
  u16 lux_while_showing(u32 colour) {
    u16 lux = 0;
    for (u32 i = 0; i < 4; ++i) {
      display.driver.show({}, colour ^ i % 2);
      lux = measure();
    }
    return lux;
  }
};

// The light sensor is behind the display, so it also measures the light of the displayed pictures.
TEST_F(WatchWithOwnLight, IgnoresTheDisplaysOwnLight) {
  EXPECT_NEAR(lux_while_showing(0), 230, 1);
  // The white picture's part of the measured light: 200 pixels with weight 10.
  const double white = 10 * 200 * nits() / 1000;
  EXPECT_NEAR(lux_while_showing(0xFF'FFFF), 230 - white, 1);

  // The factory's calibration of the panel may arrive later. Here, it says that the panel's highest brightness is 600
  // instead of 1000 nits. The weights tell how much light the sensor receives at the highest brightness, so each
  // displayed nit now adds more to the measured light.
  display.sessions(34).connect();
  // The panel's highest level means 600 nits.
  const std::string_view measured("\0\0\0\1\2\x58\0\0\3\x53\0\0", 12);
  EXPECT_EQ(display.sessions(34)["pyxexpert-service"].set("OLED-backlight-calibration",
                                                          host::to_display_bytes(measured)),
            IoStatus::ok);
  EXPECT_NEAR(lux_while_showing(0xFF'FFFF), 230 - white * 1000 / 600, 1);
}

TEST_F(WatchWithOwnLight, MeasuresTheFullAmbientLightWhileTheDisplayIsOff) {
  EXPECT_LT(lux_while_showing(0xFF'FFFF), 200);
  display.driver.switch_power(false);
  EXPECT_NEAR(measure(), 230, 1);
  display.driver.switch_power(true);
  EXPECT_LT(lux_while_showing(0xFF'FFFF), 200);
  EXPECT_EQ(brightness().command(kLTQCommandALSSDisable).status, IoStatus::ok);
  EXPECT_NEAR(measure(), 230, 1) << "the display no longer reports its light";
}
}  // namespace
