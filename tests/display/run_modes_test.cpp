// needs: images/dispfw
// Run modes of the display pipe. In normal mode, the display's own controller shows the frames while the coprocessor
// sleeps.
#include <gtest/gtest.h>

#include <random>

#include "display/pipeline/panel/dimming_records.h"
#include "display/protocol/frame_info.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/runtime_properties.h"
#include "host/display/av_session.h"
#include "host/display/panel_driver.h"
#include "tests/display/surfaces.h"

namespace {
struct RunModeManager : testing::Test {
  explicit RunModeManager(std::string_view boot_arguments = "gxv_vistub=1") {
    machine.session.image.patches().set('bArg', boot_arguments);
    machine.session.boot();
    driver.registry.set_frame_timing();
    driver.connect();
  }
  CallStatus set_normal(bool on) {
    return driver.link.call(host_calls::set_boolean, static_cast<u32>(GXV::RuntimeProperty::enableNormalMode),
                            on);
  }

  // Shows a frame and waits for the next one, with which the pixel compensation starts.
  void finish_startup() {
    EXPECT_TRUE(driver.wait(driver.show({}, 0xFF'FFFF)).is_shown);
    machine.session.run_for(soc::kSecond / 10);
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  soc::FrameController& controller = machine.pipe.controller;
};

TEST_F(RunModeManager, CurrentModeIsPublishedInTheHostsRegistry) {
  EXPECT_TRUE(driver.numbers.contains("NormalModeActive"));
  EXPECT_EQ(driver.numbers["NormalModeActive"], 0u);
}

TEST_F(RunModeManager, ShowIdenticalPictures) {
  const host::Surface surface = driver.allocate(396, 484);
  std::mt19937 random;
  for (u32 y = 0; y < 484; ++y)
    for (u32 x = 0; x < 396; ++x) surface.pixel(x, y) = static_cast<u32>(random());
  std::vector<soc::Picture> pictures;
  for (const bool normal : {false, true, false}) {
    EXPECT_EQ(set_normal(normal), CallStatus());
    EXPECT_EQ(controller.is_in_normal_mode(), normal);
    EXPECT_EQ(driver.numbers["NormalModeActive"], normal);
    EXPECT_TRUE(driver.wait(driver.show({{surface}}, normal)).is_shown);
    pictures.push_back(machine.pipe.picture);
  }
  EXPECT_TRUE(pictures[1] == pictures[0] && pictures[2] == pictures[0]);
  EXPECT_EQ(controller.frames, 1u);
}

// The dimming changes in steps here. Each step writes its registers with a command of its own, which must work in each
// mode.
TEST_F(RunModeManager, DimmingProducesTheSameBrightnessInEveryMode) {
  constexpr u32 kRamp = 37, kSteps = 6;
  const host::Surface white = driver.allocate(396, 484);
  std::ranges::fill(std::span(&white.pixel(0, 0), 396 * 484), ~0u);
  EXPECT_EQ(driver.set_record(kRamp, DimmingRampRecord{.version = 1, .floor = 0x1'0000, .steps_up = kSteps}),
            CallStatus());
  for (const bool normal : {false, true}) {
    EXPECT_EQ(set_normal(normal), CallStatus());
    driver.link.call(host_calls::set_dimming_factor, 0.5f);
    EXPECT_TRUE(driver.wait(driver.show({{white}}, normal)).is_shown);
    EXPECT_EQ(machine.pipe.picture.at(9, 9), 0x80'8080u);
    driver.link.call(host_calls::set_dimming_factor, 1.0f);
    machine.session.run_for(soc::kSecond / 2);
    EXPECT_EQ(machine.pipe.picture.at(9, 9), 0xFF'FFFFu);
  }
}

TEST_F(RunModeManager, CanChangeAtAnyMoment) {
  std::mt19937 random{2};
  u32 last = 0;
  for (u32 i = 0; i < 300; ++i) {
    if (random() % 4 == 0)
      EXPECT_EQ(set_normal(random() % 2), CallStatus());
    else if (random() % 8 == 0)
      driver.switch_power(random() % 2);
    else
      last = driver.show({}, i + 1);
    machine.session.run_for(random() % soc::DisplayPipe::kFramePeriod);
  }
  driver.switch_power(true);
  last = driver.show({}, 1000);
  EXPECT_TRUE(driver.wait(last).is_shown);
  EXPECT_EQ(driver.completions.size(), driver.started_swaps);
  EXPECT_GT(controller.frames, 30u);
}

// When the display is switched on, it enters the selected mode. Meanwhile, it asks the host for the panel's timing.
TEST_F(RunModeManager, CannotChangeWhileTheDisplayEntersTheSelectedMode) {
  CallStatus answer;
  driver.switch_power(false);
  EXPECT_EQ(set_normal(true), CallStatus());
  driver.link.answer(driver_calls::read_config_values,
                     [&](const HostRegistryKey& key, u32, InOut<ConfigValues> values) {
                       answer = set_normal(false);
                       (*values.to)[0] = driver.registry.node.at(key.data())[0];
                       return 1u;
                     });
  driver.switch_power(true);
  EXPECT_EQ(answer, CallStatus(GXV_BUSY));
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  EXPECT_EQ(set_normal(false), CallStatus());
}

// The first change to normal mode requests memory from the host, which switches the display off before it answers.
TEST_F(RunModeManager, NormalModeDoesNotBeginIfTheHostSwitchesTheDisplayOff) {
  machine.session.on_statement = [&](const host::TranscriptEntry& entry) {
    if (entry.place == "call D451") driver.switch_power(false);
  };
  EXPECT_EQ(set_normal(true), CallStatus(GXV_UNSUPPORTED));
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
}

// In normal mode, the pipe also raises an interrupt at the end of each frame. While the mode changes, the interrupt is
// handled late.
TEST_F(RunModeManager, FramesAreDisplayedBeforeTheirEndIsReported) {
  u32 colour = 0;
  for (soc::Time delay = 0; delay < soc::DisplayPipe::kFramePeriod; delay += 2 * soc::kMillisecond) {
    EXPECT_EQ(set_normal(true), CallStatus());
    driver.wait(driver.show({}, ++colour));
    driver.show({}, ++colour);
    const u32 last = driver.show({}, ++colour);
    machine.session.run_for(delay);
    EXPECT_EQ(set_normal(false), CallStatus());
    EXPECT_TRUE(driver.wait(last).is_shown);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), colour) << delay;
  }
}

TEST_F(RunModeManager, CanChangeAfterTheCoprocessorHasSlept) {
  for (const bool normal : {true, false, true}) {
    machine.session.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.chip.core.is_off(); }));
    machine.chip.start(chip::kRamAddress);
    ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
    EXPECT_EQ(set_normal(normal), CallStatus());
    EXPECT_TRUE(driver.wait(driver.show({}, 1 + normal)).is_shown);
  }
}

// Whether normal mode is active when the host's driver starts, and whether the host can enable it later.
struct Choice {
  const char *name, *boot_arguments;
  bool is_normal, may_be_normal;
};
struct RunModeSelection : RunModeManager, testing::WithParamInterface<Choice> {
  RunModeSelection() : RunModeManager(GetParam().boot_arguments) {}
};
TEST_P(RunModeSelection, DependsOnBootArgumentsAndRequestsOfTheHost) {
  EXPECT_TRUE(driver.link.call(host_calls::late_init_tarmac));
  EXPECT_EQ(controller.is_in_normal_mode(), GetParam().is_normal);
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  EXPECT_EQ(set_normal(false), CallStatus());
  EXPECT_FALSE(controller.is_in_normal_mode());
  EXPECT_EQ(set_normal(true), CallStatus(GetParam().may_be_normal ? GXV_OK : GXV_UNSUPPORTED));
  EXPECT_EQ(controller.is_in_normal_mode(), GetParam().may_be_normal);
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
}
INSTANTIATE_TEST_SUITE_P(
    , RunModeSelection,
    testing::Values(Choice{"usual", "gxv_vistub=1", true, true},
                    Choice{"refused", "gxv_vistub=1 gxv_force_normal_mode=0", false, true},
                    Choice{"forbidden", "gxv_vistub=1 gxv_disallow_normal_mode=1", false, false}),
    [](const auto& info) { return std::string(info.param.name); });

// Normal mode needs memory from the host's driver, so an earlier request takes effect when the driver has started.
TEST(NormalMode, BeginsWhenTheDriverStartsIfTheBootLoaderRequestedIt) {
  host::DisplayMachine machine;
  machine.session.image.patches().set('bArg', "gxv_vistub=1");
  machine.session.boot();
  host::DisplayDriver& driver = machine.driver;
  driver.registry.set_frame_timing();
  const BootProperty normal{.id = static_cast<u32>(GXV::RuntimeProperty::enableNormalMode), .value = true};
  EXPECT_EQ(machine.boot_loader.request(kBootSetProperty, normal), IoStatus::ok);
  driver.connect();
  EXPECT_FALSE(machine.pipe.controller.is_in_normal_mode());
  EXPECT_TRUE(driver.link.call(host_calls::late_init_tarmac));
  EXPECT_TRUE(machine.pipe.controller.is_in_normal_mode());
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
}

// If there is a panel, the display's controller also sends commands to the panel while the panel's link is up.
struct RunModesWithPanel : RunModeManager {
  RunModesWithPanel() : RunModeManager("") {}
  // The panel is dark afterwards, until it receives a picture.
  void restart_panel_in_normal_mode() {
    ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
    EXPECT_EQ(set_normal(true), CallStatus());
    driver.link.call(host_calls::set_fixed_point, static_cast<u32>(GXV::RuntimeProperty::brightnessLevel),
                     300u << 16);
    driver.switch_power(false);
    driver.switch_power(true);
  }
};
TEST_F(RunModesWithPanel, ControllerReceivesThePanelsSettings) {
  constexpr u64 kBrightnessCode = 0x8034;
  constexpr u32 kFunction = 3;
  u32 calls = 0;
  driver.link.answer(driver_calls::bind_function, [](u32, const HostRegistryKey& name, u32, u32) {
    return std::string_view(name.data()) == "function-swmpr_enable" ? kFunction : 0;
  });
  driver.link.answer(driver_calls::release_function, [](u32) { return 0u; });
  driver.link.answer(driver_calls::call_function, [&](u32 function, u64 is_on, u64, u64) {
    calls += function == kFunction && is_on;
    return CallStatus();
  });
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  machine.session.run_for(3 * soc::DisplayPipe::kFramePeriod);
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(set_normal(true), CallStatus());
    EXPECT_TRUE(driver.wait(driver.show({}, 1 + again)).is_shown);
    driver.switch_power(false);
    EXPECT_FALSE(machine.panel.is_on());
    driver.switch_power(true);
    EXPECT_TRUE(driver.wait(driver.show({}, 3 + again)).is_shown);
    EXPECT_TRUE(controller.is_in_normal_mode());
    EXPECT_EQ(set_normal(false), CallStatus());
  }
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 5)).is_shown);
  EXPECT_EQ(calls, 1u);
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.ramp_brightness(300, 0), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(machine.panel.brightness(), 492u);
  EXPECT_EQ(machine.pipe.get(kBrightnessCode), 492u);

  // The factory's table assigns a voltage level to each of the brightness codes 0 and 1000: kLow and kHigh. The panel
  // has reported which register value sets each level: 0x12 and 0x43. For other brightness codes, the firmware
  // interpolates between these values.
  constexpr u64 kVoltage = 0x8040;
  constexpr u32 kLow = 3, kHigh = 1, kTable[] = {1, 0, kLow, 1000, kHigh};
  machine.sessions(34).connect();
  EXPECT_EQ(machine.sessions(34)["pyxexpert-service"].set("dbv-vp-lut", bytes_of(kTable)), IoStatus::ok);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.pipe.get(kVoltage), 0x12 + (0x43 - 0x12) * 492 / 1000);
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// The panel reduces its highest brightness for bright pictures, so the firmware must measure the picture's brightness.
TEST_F(RunModesWithPanel, BrightPicturesAreLimitedInEveryMode) {
  constexpr u32 kHighestLevel = 851;
  const auto set_nits = [&](u32 nits) {
    EXPECT_EQ(driver.link.call(host_calls::setProp, static_cast<u32>(GXV::RuntimeProperty::brightnessLevel),
                               nits << 16),
              CallStatus());
    machine.session.run_for(soc::kSecond / 20);
  };
  for (const bool normal : {true, false}) {
    EXPECT_EQ(set_normal(normal), CallStatus());
    for (const u32 colour : {0x10'1010u, 0xFF'FFFFu}) {
      EXPECT_TRUE(driver.wait(driver.show({}, colour)).is_shown);
      machine.session.run_for(soc::kSecond / 20);
      for (const u32 nits : {900, 1000}) set_nits(nits);
      EXPECT_EQ(machine.panel.brightness() < kHighestLevel, colour == 0xFF'FFFF) << normal;
    }
  }
}

// The host may also control the panel's link directly, without the framebuffer.
TEST_F(RunModesWithPanel, HostCanStopTheLinkWhileTheControllerUsesIt) {
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  machine.session.run_for(3 * soc::DisplayPipe::kFramePeriod);
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(panel.stop(), IoStatus::ok);
    EXPECT_FALSE(machine.panel.is_on());
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_TRUE(machine.panel.is_on());
    EXPECT_EQ(panel.ramp_brightness(again ? 300 : 100, 0), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(machine.panel.brightness(), again ? 492u : 299u);
  }
  EXPECT_EQ(panel.stop(), IoStatus::ok);
  driver.switch_power(false);
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
  EXPECT_TRUE(machine.panel.is_on());
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// In normal mode, packets for the panel pass through a queue. While the link's stop waits for this queue, the
// controller requests a reset of the pipe, or another thread of the host switches off the panel's power.
TEST_F(RunModesWithPanel, HostCanStopTheLinkDuringAResetOrPowerOff) {
  constexpr u32 kPipe = 20, kNeedsReset = 16, kPowerEndpoint = 37, kSetPower = 0;
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(set_normal(true), CallStatus());
  finish_startup();
  host::PanelDriver panel(machine);
  host::AvSession power(machine.sessions(kPowerEndpoint), "pyxav-power-zorc");
  for (const bool switches_off : {false, true}) {
    EXPECT_EQ(panel.start(), IoStatus::ok);
    machine.chip.schedule_after(soc::kMillisecond, [&] {
      if (switches_off)
        EXPECT_EQ(power.command(kSetPower, 32).result(), IoStatus::ok);
      else
        controller.send_event(kPipe, kNeedsReset);
    });
    // Without power, the panel's services can end before the last step.
    EXPECT_TRUE(panel.stop() == IoStatus::ok || switches_off);
    EXPECT_EQ(panel.set_power(true), IoStatus::ok);
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
    EXPECT_TRUE(machine.panel.is_on());
  }
}

// The link's controller removes the panel's service and stops the link. Meanwhile, the host switches the panel on, which
// creates a new service for the same link, and off again. The panel must be asleep before its supplies are switched.
TEST_F(RunModesWithPanel, PanelsOldAndNewServiceDoNotStopTheLinkTogether) {
  constexpr u32 kControllerEndpoint = 36, kPowerEndpoint = 37, kSetLinkPower = 8, kSetPanelPower = 0;
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(set_normal(true), CallStatus());
  finish_startup();
  host::PanelDriver panel(machine);
  host::AvSession power(machine.sessions(kPowerEndpoint), "pyxav-power-zorc");
  machine.link.replay_delay = 2 * soc::kMillisecond;
  for (const bool on : {true, false})
    machine.chip.schedule_after((on ? 1 : 5) * soc::kMillisecond, [&power, on] {
      const auto fill = [on](AVRecord& fields) { fields.set(1, u32{on}); };
      EXPECT_EQ(power.command(kSetPanelPower, 32, fill).result(), IoStatus::ok);
    });
  host::AvSession(machine.sessions(kControllerEndpoint), "pyxav-controller-zorc").command(kSetLinkPower, 32);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

TEST_F(RunModeManager, PipeIsResetWhenTheControllerRequestsIt) {
  constexpr u32 kPipe = 20, kNeedsReset = 16;
  const host::Surface surface = driver.allocate(396, 484);
  for (u32 y = 0; y < 484; ++y)
    for (u32 x = 0; x < 396; ++x) surface.pixel(x, y) = 0xFF00'0000 | x * y;
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({{surface}})).is_shown);
  const soc::Picture before = machine.pipe.picture;
  for (const bool drops_next_frame : {false, true}) {
    // Waits until the frames that the previous changes have triggered are complete.
    machine.session.run_for(soc::kSecond / 10);
    controller.drops_next_frame = drops_next_frame;
    const u32 swap = driver.show({}, 1), resets = machine.pipe.resets;
    machine.session.run_for(soc::kMillisecond);
    controller.send_event(kPipe, kNeedsReset);
    driver.wait(swap);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.pipe.resets > resets; }));
    machine.pipe.picture = {};
    EXPECT_TRUE(machine.session.run_until([&] { return machine.pipe.picture == before; }))
        << drops_next_frame;
    EXPECT_TRUE(controller.is_in_normal_mode());
    EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
  }
}

// The reset ends a frame that the controller has lost. The host may wait for the next frame before it sends another one.
TEST_F(RunModeManager, ResetDoesNotStopWaitingFrames) {
  constexpr u32 kPipe = 20, kNeedsReset = 16;
  EXPECT_EQ(set_normal(true), CallStatus());
  finish_startup();
  controller.drops_next_frame = true;
  driver.show({}, 1);
  const u32 next = driver.show({}, 2);
  controller.send_event(kPipe, kNeedsReset);
  EXPECT_TRUE(driver.wait(next).is_shown);
}

// The host does not notice the reset, so it does not set the brightness again.
TEST_F(RunModesWithPanel, ResetKeepsTheHostsBrightness) {
  constexpr u32 kPipe = 20, kNeedsReset = 16;
  constexpr u64 kBrightnessCode = 0x8034;  // sent to the panel by the controller
  using enum GXV::RuntimeProperty;
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(set_normal(true), CallStatus());
  driver.link.call(host_calls::set_fixed_point, static_cast<u32>(brightnessLevel), 300u << 16);
  driver.link.call(host_calls::set_fixed_point, static_cast<u32>(brightnessCorrection), 0x8000u);
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  driver.wait(driver.show({{filled(driver, 396, 484, 0xFF'FFFF)}}));
  machine.session.run_for(soc::kSecond / 2);
  const u32 pixel = machine.pipe.picture.at(9, 9);
  const u64 code = machine.pipe.get(kBrightnessCode);
  EXPECT_NE(code, 0u);
  controller.send_event(kPipe, kNeedsReset);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_GT(machine.pipe.resets, 0u);
  EXPECT_EQ(machine.pipe.picture.at(9, 9), pixel);
  EXPECT_EQ(machine.pipe.get(kBrightnessCode), code);
}

// A panel that was just switched on shows noise until it receives a picture. Here, the controller loses the first frame,
// and the reset ends it.
TEST_F(RunModesWithPanel, PanelStaysDarkIfAResetEndsItsFirstFrame) {
  constexpr u32 kPipe = 20, kNeedsReset = 16;
  restart_panel_in_normal_mode();
  controller.drops_next_frame = true;
  driver.show({{filled(driver, 396, 484, 0xFF'FFFF)}});
  machine.session.run_for(soc::kSecond / 10);
  controller.send_event(kPipe, kNeedsReset);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_GT(machine.pipe.resets, 0u);
  EXPECT_NE(machine.panel.brightness(), 0u);
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// A panel without any layers is dark. The host adds the first one, but does not wait for its frame.
TEST_F(RunModesWithPanel, PanelLightsUpIfTheHostStopsTheTimingsDuringAFrame) {
  restart_panel_in_normal_mode();
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(machine.panel.brightness(), 0u);
  driver.show({{filled(driver, 396, 484, 0xFF'FFFF)}});
  EXPECT_TRUE(driver.link.call(host_calls::set_timing_enabled, false));
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_NE(machine.panel.brightness(), 0u);
}

// The mode is usually changed between two frames. While the panel's timings are stopped, there are no frames, so the
// firmware must change the mode without waiting for one.
TEST_F(RunModeManager, CanChangeWhileNoFramesAreSentToThePanel) {
  EXPECT_EQ(set_normal(true), CallStatus());
  for (const bool comes_back : {true, false}) {
    const u32 swap = driver.show({}, 1);
    EXPECT_TRUE(driver.link.call(host_calls::set_timing_enabled, false));
    EXPECT_TRUE(driver.wait(swap).is_shown);
    if (comes_back) EXPECT_TRUE(driver.link.call(host_calls::set_timing_enabled, true));
    EXPECT_EQ(controller.is_in_normal_mode(), comes_back);
  }
  driver.switch_power(false);
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
}

TEST_F(RunModeManager, HostCanTraceTheFramesOfTheController) {
  std::vector<FrameInfo> records;
  std::string path;
  const auto trace = [&](bool on) {
    return driver.link.call(host_calls::set_boolean,
                            static_cast<u32>(GXV::RuntimeProperty::frameInfoTraceEnable), on);
  };
  driver.link.answer(driver_calls::frame_info_start, [&](u64, u32, u32) {
    EXPECT_EQ(trace(false), CallStatus());
    // The trace can't be started again yet, because the records of the previous one are still being sent.
    EXPECT_EQ(trace(true), CallStatus(GXV_ERROR));
    return 1u;
  });
  driver.link.answer(driver_calls::frame_info_chunk, [&](const FrameInfoChunk& chunk) {
    records.insert(records.end(), chunk.records.begin(), chunk.records.begin() + chunk.count);
    return 1u;
  });
  driver.link.answer(driver_calls::frame_info_end, [&](const FrameInfoFile& file) {
    path = file.path;
    return 1u;
  });
  EXPECT_EQ(set_normal(true), CallStatus());
  finish_startup();
  controller.reports_frame_info = true;
  EXPECT_EQ(trace(true), CallStatus());
  constexpr u32 kFrames = 80;
  for (u32 i = 1; i <= kFrames; ++i) driver.wait(driver.show({}, i));
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(trace(false), CallStatus());
  ASSERT_EQ(records.size(), kFrames);
  for (u32 i = 1; i < kFrames; ++i) {
    EXPECT_EQ(records[i].frame, (records[i - 1].frame + 1) % 16);
    EXPECT_GE(records[i].time, records[i - 1].time);
  }
  EXPECT_GT(records.back().time, records.front().time);
  EXPECT_EQ(path, "/var/log/display-frames.bin");
}

TEST_F(RunModeManager, HostCanReadTheAverageBrightnessOfPictures) {
  const auto report = [&](const char* id) {
    return machine.session.io_reports.channel(id).value().elements.at(0).value;
  };
  constexpr u32 kNits = 100;
  EXPECT_EQ(driver.link.call(host_calls::set_fixed_point,
                             static_cast<u32>(GXV::RuntimeProperty::brightnessLevel), kNits << 16),
            CallStatus());
  EXPECT_EQ(set_normal(true), CallStatus());
  driver.wait(driver.show({{filled(driver, 396, 484, 0)}}));  // the panel lights up with this picture
  // Waits until the frames that the panel's start has triggered are complete.
  machine.session.run_for(soc::kSecond / 10);
  const auto show = [&](u32 colour) {
    driver.wait(driver.show({{filled(driver, 396, 484, colour)}}));
    machine.session.run_for(soc::kMillisecond);
    EXPECT_TRUE(machine.session.refresh_reports());
  };
  show(0xFF'FFFF);
  EXPECT_NEAR(report("GEXPOAPL"), 1000, 1);
  EXPECT_GT(report("GEXPOBLU"), 0u);
  // Checks what is added for a picture that was shown for 10 frames, after `end_picture` has ended it.
  const auto expect_added = [&](u32 mean_red, u32 mean_green, const auto& end_picture) {
    const u64 red = report("GEXPORED"), green = report("GEXPOGRN"), frames = report("GEXPOFCC");
    const u64 nits = report("GEXPONIT"), lit_frames = report("GEXPOBLF");
    machine.session.run_for(9 * soc::DisplayPipe::kFramePeriod);
    end_picture();
    const u64 passed = report("GEXPOFCC") - frames;
    EXPECT_NEAR(passed, 10, 1);
    EXPECT_EQ(report("GEXPORED") - red, passed * mean_red);
    EXPECT_EQ(report("GEXPOGRN") - green, passed * mean_green);
    EXPECT_EQ(report("GEXPONIT") - nits, passed * kNits);
    EXPECT_EQ(report("GEXPOBLF") - lit_frames, passed);
  };
  expect_added(0xFF, 0xFF, [&] { show(0x80'0000); });
  EXPECT_NEAR(report("GEXPOAPL"), 1000 * 0.2159 / 3, 1);
  EXPECT_EQ(report("GEXPOAPS"), 1000 + report("GEXPOAPL"));
  expect_added(0x80, 0, [&] {
    driver.switch_power(false);
    EXPECT_TRUE(machine.session.refresh_reports());
  });
}

// The host can stop the panel's link while the display counts as on.
TEST(PictureStatistics, DoNotCountWhileTheHostKeepsThePanelDark) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.driver.connect();
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  const auto count_frames = [&] {
    for (u32 i = 0; i < 2; ++i) machine.driver.wait(machine.driver.show({}, i));
    machine.session.run_for(soc::kMillisecond);
    EXPECT_TRUE(machine.session.refresh_reports());
    return machine.session.io_reports.channel("GEXPOFCC").value().elements.at(0).value;
  };
  const u64 before = count_frames();
  EXPECT_EQ(panel.stop(), IoStatus::ok);
  machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  EXPECT_LT(count_frames() - before, 60u);
}

TEST_F(RunModeManager, ControllerReceivesTheHostsSettings) {
  using Id = GXV::RuntimeProperty;
  constexpr u64 kDefaultGray = 0x80DC, kEvents = 0x8680, kStatistics = 0x8'4004;
  const auto flag = [&](Id id, bool on) {
    return driver.link.call(host_calls::set_boolean, static_cast<u32>(id), on);
  };
  const auto figure = [&](Id id, u32 value) {
    EXPECT_EQ(driver.link.call(host_calls::set_uint32, static_cast<u32>(id), value), CallStatus());
    return driver.link.call(host_calls::get_uint32, static_cast<u32>(id));
  };
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_EQ(machine.pipe.get(kEvents), 0x10'0008u);
  EXPECT_EQ(figure(Id::aptEventsMask, 0x11), 0x11u);
  EXPECT_EQ(flag(Id::enableAPTEvents, true), CallStatus());
  EXPECT_EQ(machine.pipe.get(kEvents), 0x10'0019u);
  for (const bool is_gray : {false, true}) {
    EXPECT_EQ(machine.pipe.get(kDefaultGray), is_gray ? 0x8000u : 0x400'8000u);
    EXPECT_EQ(flag(Id::enableAPTDefaultGray, is_gray), CallStatus());
    EXPECT_EQ(machine.pipe.get(kStatistics), is_gray ? 0x10u : 0x12u);
  }
  EXPECT_EQ(figure(Id::aptDefaultGrayValue, 300), 255u);
  EXPECT_EQ(flag(Id::enableAPTCDFD, true), CallStatus(GXV_UNSUPPORTED));
}

TEST_F(RunModeManager, MessagesOfTheControllerAreLoggedOnRequest) {
  const auto is_logged = [&](std::string_view line) {
    machine.session.run_for(soc::kMillisecond);
    return machine.session.syslog.has_line(line);
  };
  EXPECT_EQ(set_normal(true), CallStatus());
  controller.send_log_line("nobody asked");
  EXPECT_FALSE(is_logged("nobody asked"));
  constexpr u32 kLogs = static_cast<u32>(GXV::RuntimeProperty::enableAPTLogs);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kLogs, true), CallStatus());
  controller.send_log_line("all is well\n");
  EXPECT_TRUE(is_logged("apt firmware: all is well"));
  controller.send_log_line(std::string(36, 'x'), false, 120);
  EXPECT_TRUE(is_logged("message out of bounds (offset:0x1e0 length:40)"));
  controller.send_log_line("out of frames", true);
  try {
    machine.session.run_for(soc::kMillisecond);
    ADD_FAILURE() << "the image goes on";
  } catch (const host::ImageStopped& stopped) {
    EXPECT_NE(std::string_view(stopped.what()).find("apt firmware: out of frames"), std::string_view::npos);
  }
}

TEST_F(RunModeManager, LastMessageOfTheControllerIsReceivedWhenNormalModeEnds) {
  constexpr u32 kLogs = static_cast<u32>(GXV::RuntimeProperty::enableAPTLogs);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kLogs, true), CallStatus());
  EXPECT_EQ(set_normal(true), CallStatus());
  controller.last_log_line = "goodbye";
  EXPECT_EQ(set_normal(false), CallStatus());
  EXPECT_TRUE(machine.session.syslog.has_line("apt firmware: goodbye"));
}

// If the controller has lost a frame, this frame is dropped, and the firmware shows the following frames itself.
TEST_F(RunModeManager, CanLeaveNormalModeIfTheControllerHasLostAFrame) {
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  controller.drops_next_frame = true;
  // Together, the lost frame, the waiting frames and the next frame need all 16 frame numbers of the hardware.
  constexpr u32 kWaiting = 14;
  const u32 lost = driver.show({}, 2);
  for (u32 i = 0; i < kWaiting; ++i) driver.show({}, 5 + i);
  EXPECT_EQ(set_normal(false), CallStatus());
  for (u32 i = 0; i <= kWaiting; ++i) EXPECT_FALSE(driver.wait(lost + i).is_shown);
  EXPECT_FALSE(controller.is_in_normal_mode());
  EXPECT_TRUE(driver.wait(driver.show({}, 4)).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 4u);
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 5)).is_shown);
}

TEST_F(RunModeManager, ShowAFrameAtItsPresentationTime) {
  EXPECT_EQ(set_normal(true), CallStatus());
  for (const u32 milliseconds : {30, 300, 1500}) {
    const soc::Time due = machine.chip.now() + milliseconds * soc::kMillisecond;
    driver.due = machine.chip.ticks() + milliseconds * 24'000;
    const host::DisplayDriver::Completion& end = driver.wait(driver.show({}, milliseconds), 2 * soc::kSecond);
    EXPECT_TRUE(end.is_shown);
    EXPECT_GE(end.time, due);
    EXPECT_LE(end.time, due + 2 * soc::DisplayPipe::kFramePeriod);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), milliseconds);
  }
}

TEST_F(RunModeManager, NextFrameIsShownAfterALostOne) {
  EXPECT_EQ(set_normal(true), CallStatus());
  finish_startup();
  constexpr u32 kUnderWay = 8;  // number of register commands that can be active; each frame has one
  for (u32 i = 0; i < kUnderWay; ++i) {
    controller.drops_next_frame = true;
    EXPECT_FALSE(driver.wait(driver.show({}, 10 + i)).is_shown);
  }
  controller.drops_next_frame = true;
  const u32 lost = driver.show({}, 2), next = driver.show({}, 3);
  machine.session.run_for(50 * soc::kMillisecond);
  controller.drops_next_frame = false;
  EXPECT_FALSE(driver.wait(lost).is_shown);
  EXPECT_TRUE(driver.wait(next).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 3u);
}

// The firmware reports a lost frame as not shown, so the panel must keep the previous picture.
TEST_F(RunModeManager, PanelKeepsThePreviousPictureAfterALostFrame) {
  EXPECT_EQ(set_normal(true), CallStatus());
  const host::Surface surface = driver.allocate(200, 100);
  EXPECT_TRUE(driver.wait(driver.show({{surface}}, 1)).is_shown);
  finish_startup();
  const soc::Picture before = machine.pipe.picture;
  controller.drops_next_frame = true;
  const u32 frames = controller.frames;
  EXPECT_FALSE(driver.wait(driver.show({}, 2)).is_shown);
  // During this time, the firmware creates a frame without a request from the host.
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_GT(controller.frames, frames);
  EXPECT_TRUE(machine.pipe.picture == before);
}

// The host marks only the area that differs from its previous picture, even if that previous picture was lost.
TEST_F(RunModeManager, ChangesOfALostFrameAppearWithALaterFrame) {
  constexpr u32 kFirst = 0xFF11'1111, kSecond = 0xFF22'2222;
  EXPECT_EQ(set_normal(true), CallStatus());
  const host::Surface surfaces[] = {driver.allocate(200, 100), driver.allocate(200, 100),
                                    driver.allocate(200, 100)};
  for (const u32 i : {1, 2}) surfaces[i].pixel(20, 20) = kFirst;
  surfaces[2].pixel(80, 80) = kSecond;
  EXPECT_TRUE(driver.wait(driver.show({{surfaces[0]}})).is_shown);
  finish_startup();
  controller.drops_next_frame = true;
  EXPECT_FALSE(driver.wait(driver.show({{surfaces[1]}}, 0, {20, 20, 1, 1})).is_shown);
  for (const u32 colour : {1, 2}) EXPECT_TRUE(driver.wait(driver.show({}, colour)).is_shown);
  EXPECT_TRUE(driver.wait(driver.show({{surfaces[2]}}, 2, {80, 80, 1, 1})).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(80, 80), kSecond & 0xFF'FFFF);
  EXPECT_EQ(machine.pipe.picture.at(20, 20), kFirst & 0xFF'FFFF);
}

TEST_F(RunModeManager, PixelCompensationStartsWithTheFrameThatWritesItsRegisters) {
  constexpr u64 kRunControl = 0xD'4008;
  constexpr u32 kHeld = 3, kRuns = 1;
  EXPECT_EQ(set_normal(true), CallStatus());
  driver.switch_power(false);
  driver.switch_power(true);
  controller.drops_next_frame = true;
  EXPECT_FALSE(driver.wait(driver.show({}, 1)).is_shown);
  EXPECT_EQ(machine.pipe.get(kRunControl), kHeld);
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
  EXPECT_EQ(machine.pipe.get(kRunControl), kRuns);
}

TEST_F(RunModeManager, DisplayCanBeSwitchedOffAfterALostFrame) {
  EXPECT_EQ(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  controller.drops_next_frame = true;
  const u32 lost = driver.show({}, 2);
  machine.session.run_for(50 * soc::kMillisecond);
  driver.switch_power(false);
  EXPECT_FALSE(driver.wait(lost).is_shown);
  EXPECT_FALSE(machine.panel.is_on());
  controller.drops_next_frame = false;
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 3)).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 3u);
}

TEST_F(RunModeManager, NormalModeIsUnavailableAfterTheControllerDidNotAnswer) {
  controller.is_stuck = true;
  EXPECT_NE(set_normal(true), CallStatus());
  EXPECT_TRUE(machine.session.syslog.has_line("ready_for_run_mode_change: set_run_mode failed"));
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  controller.is_stuck = false;
  EXPECT_NE(set_normal(true), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
}
}  // namespace
