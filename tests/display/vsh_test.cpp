// needs: images/dispfw
// The host calibrates the panel's supply voltage VSH. The result must survive a restart.
#include <gtest/gtest.h>

#include <bit>

#include "display/compensation/records.h"
#include "display/vsh/processor.h"
#include "host/display/panel_driver.h"
#include "host/display/vsh_calibration.h"

namespace {
// IDs of a property, a parameter and a record.
constexpr u32 kBrightness = 15, kVshPhase = 10, kVshReport = 39;
constexpr u32 kNits = 100, kDegrees = 25, kRightVoltage = 119;

struct Display {
  explicit Display(std::span<const u32> history = {}) {
    machine.boot();
    EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
    driver.connect();
    driver.link.answer(driver_calls::measure_vsh, [this](u64, u64, bool, bool, Out<u32> average) {
      EXPECT_TRUE(machine.panel.is_supply_measurable());
      *average.to = read_supply();
      return CallStatus();
    });
    machine.sessions(34).connect();
    const auto calibration = host::seal(host::make_vsh_calibration());
    EXPECT_EQ(
        machine.sessions(34)["pyxexpert-service"].set("wusk-t0-data", std::as_bytes(std::span(calibration))),
        IoStatus::ok);
    machine.session.run_for(soc::kMillisecond);
    // The calibration is refused, because the history of the panel's wear is not loaded yet.
    EXPECT_EQ(enter(0), CallStatus(GXV_NOT_READY));
    driver.start_burn_in_tracking(history);
    driver.link.call(host_calls::set_fixed_point, kBrightness, kNits << 16);
    TempCompRecord temperature{};
    temperature.version = 1;
    temperature.parts = 2;
    for (auto& each : temperature.plain.temperatures) each = kDegrees << 16;
    EXPECT_EQ(driver.set_record(0, temperature), CallStatus());
  }

  // Returns what the host would measure at the panel's supply. A higher voltage setting results in a lower value.
  u32 read_supply() {
    u64 sum = 0;
    for (const u32 pixel : machine.pipe.picture.pixels)
      sum += (pixel >> 16 & 0xFF) + (pixel >> 8 & 0xFF) + (pixel & 0xFF);
    const u64 white = u64{3} * 255 * machine.pipe.picture.pixels.size();
    return static_cast<u32>(host::expected_vsh_reading(kDegrees, kNits, 1) * sum / white +
                            100 * (kRightVoltage - machine.panel.supply_voltage()));
  }
  CallStatus enter(u64 phase) {
    constexpr u64 kPicture = 1;
    return driver.link.call(host_calls::set_parameters, kVshPhase, {phase, kPicture, 0, 0}, 2);
  }
  void calibrate() {
    EXPECT_EQ(enter(0), CallStatus());
    EXPECT_EQ(enter(1), CallStatus());
    driver.wait(driver.show({}, 0xFF'FFFF));
    EXPECT_EQ(enter(2), CallStatus());
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(enter(3), CallStatus());
    EXPECT_FALSE(machine.panel.is_supply_measurable());
  }
  GXV::VshRecord record() {
    GXV::VSHProcessor::VshReport report{};
    EXPECT_EQ(driver.get_record(kVshReport, report), CallStatus());
    return report.record;
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST(Vsh, FindsTheRightVoltageByRepeatedCalibration) {
  std::vector<u32> history;
  {
    Display display;
    for (int i = 0; i < 11; ++i) display.calibrate();
    EXPECT_EQ(display.machine.panel.supply_voltage(), 120u);
    for (int i = 0; i < 2; ++i) display.calibrate();
    EXPECT_EQ(display.machine.panel.supply_voltage(), kRightVoltage);
    EXPECT_EQ(display.driver.numbers["CurrentCode"], kRightVoltage);
    EXPECT_EQ(display.record().current, kRightVoltage);
    history = display.driver.burn_in.read_history().words;
    EXPECT_EQ(display.machine.panel.protocol_errors, std::vector<std::string>());
  }
  Display next(history);
  EXPECT_EQ(next.record().current, kRightVoltage);
  EXPECT_EQ(next.record().first, 120);
}

TEST(Vsh, CalibrationDoesNotDisableThePictureHistogram) {
  constexpr u32 kHistogram = 0x84004, kEnabled = 2;
  Display display;
  const auto is_counted = [&] {
    for (int i = 0; i < 3; ++i) display.driver.wait(display.driver.show({}, 0xFF'FFFF));
    return (display.machine.pipe.get(kHistogram) & kEnabled) != 0;
  };
  EXPECT_TRUE(is_counted());
  display.calibrate();
  EXPECT_TRUE(is_counted());
}

TEST(Vsh, CalibrationEndsWhenTheDriverOrThePanelStops) {
  Display display;
  const auto show = [&] {
    display.driver.wait(display.driver.show({}, 0xFF'FFFF));
    display.machine.session.run_for(50 * soc::kMillisecond);  // changed settings need a further frame
    return display.machine.pipe.picture.pixels.front();
  };
  constexpr u32 kWhiteMatrix = 9;
  MatrixRecord warm{};
  for (u32 i = 0; i < 3; ++i) warm[3 + 4 * i] = s64{4 - i} << 30;
  const auto bytes = std::bit_cast<MatrixBytes>(warm);
  EXPECT_EQ(display.driver.link.call(host_calls::set_matrix, kWhiteMatrix, &bytes), CallStatus());
  const u32 white = show();
  host::PanelDriver panel(display.machine);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  enum { kPanelLink, kDisplay, kDriver };
  for (const auto stopped : {kPanelLink, kDisplay, kDriver}) {
    EXPECT_EQ(display.enter(0), CallStatus());
    EXPECT_EQ(display.enter(1), CallStatus());
    EXPECT_NE(show(), white);
    if (stopped == kDriver) {
      display.driver.restart_display();
    } else if (stopped == kPanelLink) {
      EXPECT_EQ(panel.stop(), IoStatus::ok);
      EXPECT_EQ(display.enter(4), CallStatus(GXV_UNSUPPORTED));
      EXPECT_EQ(panel.start(), IoStatus::ok);
    } else {
      display.driver.switch_power(false);
      EXPECT_EQ(display.enter(4), CallStatus(GXV_UNSUPPORTED));
      display.driver.switch_power(true);
    }
    EXPECT_FALSE(display.machine.panel.is_supply_measurable());
    EXPECT_EQ(show(), white);
  }
  EXPECT_EQ(display.enter(0), CallStatus());
}

// In always-on mode, the panel receives no commands while the display is disabled.
TEST(Vsh, MeasurementCancelledInAlwaysOnModeEndsWhenThePanelWakes) {
  constexpr u32 kAlwaysOn = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
  Display display;
  EXPECT_EQ(display.driver.link.call(host_calls::set_boolean, kAlwaysOn, true), CallStatus());
  EXPECT_EQ(display.enter(0), CallStatus());
  EXPECT_TRUE(display.machine.panel.is_supply_measurable());
  display.driver.enable(false);
  EXPECT_EQ(display.enter(4), CallStatus());
  EXPECT_TRUE(display.machine.panel.is_on());
  display.driver.enable(true);
  EXPECT_FALSE(display.machine.panel.is_supply_measurable());
}

TEST(Vsh, VoltageSetBeforeTheDisplayStartsIsApplied) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.sessions(34).connect();
  const std::byte voltage{111};
  EXPECT_EQ(machine.sessions(34)["pyxexpert-service"].set("display-vsh-comp", {&voltage, 1}), IoStatus::ok);
  EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::ok);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(machine.panel.supply_voltage(), 111u);
}
}  // namespace
