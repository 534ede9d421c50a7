// needs: images/dispfw
// The pipe and the panel's link lose the content of their registers when they have no power. The simulated chip stops
// with an error if the registers are used in that state.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "tests/display/surfaces.h"

namespace {
using GXV::RuntimeProperty;
using GXV::RuntimePropertyType;

// This test does not change these properties. They select the run mode and self-refresh, or are reset when the display
// is switched off.
constexpr RuntimeProperty kOthers[] = {RuntimeProperty::enableNormalMode, RuntimeProperty::enableAOT,
                                       RuntimeProperty::brightnessCorrection,
                                       RuntimeProperty::brightnessCorrectionB};

u32 other_value(RuntimeProperty id, u32 value) {
  switch (getRuntimePropertyType(id)) {
    case RuntimePropertyType::boolean: return !value;
    case RuntimePropertyType::uint32: return 1;
    case RuntimePropertyType::IOFixed: return 0x8000;
  }
  return value;
}

class Power : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, Power, testing::Bool(),
                         [](const auto& test) { return test.param ? "OfTheController" : "OfThePipe"; });

TEST_P(Power, RestoresTheHostsSettingsAfterPowerOff) {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.registry.set_frame_timing();
  driver.connect();
  machine.session.run_until([&] { return machine.panel.is_on(); });
  const auto set = [&](u32 id, u32 value) { return driver.link.call(host_calls::setProp, id, value); };
  EXPECT_EQ(set(static_cast<u32>(RuntimeProperty::enableNormalMode), GetParam()), CallStatus());

  const host::Surface surface = filled(driver, 396, 484, 0x405060);
  u32 hidden = 0;  // is different in each swap, so that no swap is skipped as unchanged
  const auto show = [&] {
    for (int again = 0; again < 2; ++again)  // some settings only take effect with the second frame
      EXPECT_TRUE(driver.wait(driver.show({{surface}}, ++hidden)).is_shown);
    return machine.pipe.picture;
  };
  std::vector<std::pair<u32, u32>> properties;
  for (const auto& [id, value] : driver.properties)
    if (!std::ranges::count(kOthers, static_cast<RuntimeProperty>(id))) properties.emplace_back(id, value);
  constexpr std::size_t kAtOnce = 4;
  for (std::size_t first = 0; first < properties.size(); first += kAtOnce) {
    const auto some = std::span(properties).subspan(first, std::min(kAtOnce, properties.size() - first));
    SCOPED_TRACE(some[0].first);
    // Some of the changed values are refused, which does not matter here.
    for (const auto& [id, value] : some)
      static_cast<void>(set(id, other_value(static_cast<RuntimeProperty>(id), value)));
    const soc::Picture before = show();
    driver.switch_power(false);
    EXPECT_FALSE(machine.chip.power_manager.is_on(chip::kDisplayPipePowerRegister) ||
                 machine.chip.power_manager.is_on(chip::kDsiPowerRegister));
    driver.switch_power(true);
    EXPECT_TRUE(show() == before);
    EXPECT_EQ(machine.pipe.controller.is_in_normal_mode(), GetParam());
    for (const auto& [id, value] : some) static_cast<void>(set(id, value));
  }
}

// The host can change the property that selects which power domain the image switches.
TEST(DisplayPower, TurnsOnThePowerDomainThatTheHostSelects) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.driver.registry.set_frame_timing();
  machine.driver.connect();
  machine.session.run_until([&] { return machine.panel.is_on(); });
  machine.sessions(35).connect();
  EXPECT_EQ(
      machine.driver.link.call(host_calls::setProp, static_cast<u32>(RuntimeProperty::enableNormalMode), 1),
      CallStatus());
  const auto& service = machine.sessions(35)["disp0-service"];
  const std::string domain = service.property("power-gates").text;
  const auto turn_on_with = [&](std::string_view gates) {
    machine.driver.switch_power(false);
    EXPECT_EQ(service.set("power-gates", host::to_display_bytes(gates)), IoStatus::ok);
    machine.driver.switch_power(true);
    machine.session.run_for(soc::kSecond / 10);
    return machine.chip.power_manager.is_on(chip::kDisplayPipePowerRegister);
  };
  EXPECT_FALSE(turn_on_with("\xFF\xFF\xFF\xFF"));
  EXPECT_TRUE(turn_on_with(domain));
  const host::Surface surface = filled(machine.driver, 396, 484, 0x405060);
  EXPECT_TRUE(machine.driver.wait(machine.driver.show({{surface}}, 1)).is_shown);
}

// Frames are numbered from 0 to 15. The first frame after the pipe was switched off has number 1. In this test, the
// last frame before also has number 1, and ends while the pipe is being switched off.
TEST(DisplayPower, IgnoresFramesThatEndDuringPowerOff) {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  u32 frames = 0;
  machine.pipe.on_picture = [&](const soc::Picture&) { ++frames; };
  machine.session.boot();
  driver.connect();
  while (frames < 17) driver.wait(driver.show({}, frames));
  driver.link.call(host_calls::flush_stream);  // repeats the last frame, although no swap is pending
  machine.session.run_for(5 * soc::kMillisecond);
  driver.switch_power(false);
  EXPECT_EQ(frames, 18u);
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 0x123456)).is_shown);
}

// The image resets the panel's link before switching it off. The link stays in reset if the image restarts meanwhile.
TEST(DisplayPower, PanelLinkWorksAfterARestartDuringItsReset) {
  constexpr u32 kInReset = 1u << 31;
  host::DisplayMachine machine;
  machine.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  soc::PowerManager& power = machine.chip.power_manager;
  power.set(chip::kDsiPowerRegister, power.get(chip::kDsiPowerRegister) | kInReset);
  machine.driver.reset_connection();
  machine.session.boot();
  machine.sessions(35).connect();
  machine.driver.connect();
  EXPECT_TRUE(machine.driver.wait(machine.driver.show({}, 1)).is_shown);
}
}  // namespace
