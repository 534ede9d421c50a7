// needs: images/dispfw
// Sessions between the display and the always-on processor, which forwards the host's commands and reports the ambient
// light.
#include <gtest/gtest.h>

#include <bit>

#include "display/ambient_light/commands.h"
#include "display/registry/runtime_properties.h"
#include "host/display/always_on_processor.h"
#include "host/display/av_session.h"
#include "host/display/panel_driver.h"
#include "kit/endpoints/packet_types.h"
#include "tests/display/surfaces.h"

namespace {
TEST(AlwaysOnProcessor, ReceivesCommandsOfTheHostAfterEveryRestart) {
  host::DisplayMachine display;
  host::AlwaysOnPeer peer(display);
  display.session.boot();
  display.session.run_for(soc::kMillisecond);
  for (int start = 0; start < 3; ++start) {  // the always-on processor may restart at any time
    peer.begin();
    peer.publish_service("pyx-control", 5);
    peer.publish_service("nobody's", 6);
    display.session.run_for(soc::kMillisecond);
    host::DisplaySessions& test = display.sessions(33);
    test.connect();
    EXPECT_EQ(test["bev-test"].command(700).status, IoStatus::ok);
    EXPECT_TRUE(display.session.run_until([&] { return peer.commands == std::vector<u16>{700}; }));
    peer.commands.clear();

    display.system.connect();
    for (const auto& record : display.system["system"].property("ZLKDiagnostics").members)
      if (record["name"].text == "ZLKMailboxSharedMemoryEndpointInterface") {
        // three sessions with the host and two with the always-on processor
        EXPECT_EQ(record["count"].number, 5u);
      }
  }
}

// The always-on processor uses these brightness curves to decide whether a change of the ambient light is worth a
// report.
TEST(AlwaysOnProcessor, ReceivesTheHostsBrightnessCurvesAfterEveryRestart) {
  host::DisplayMachine display;
  host::AlwaysOnPeer peer(display);
  display.session.boot();
  display.sessions(42).connect();
  const LTQ::CurveRecord curves[3]{};
  const auto& brightness = display.sessions(42)["ltqroot-service"];
  EXPECT_EQ(brightness.command(LTQ::kLTQCommandCurveParams, bytes_of(curves)).status, IoStatus::ok);
  for (int start = 0; start < 2; ++start) {
    peer.begin();
    peer.publish_service("alsxtalk", 9);
    display.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(peer.commands, std::vector<u16>{LTQ::kLTQCommandCurveParams});
    EXPECT_EQ(peer.reports, std::vector<u16>{kPacketSessionOpened});
    peer.commands.clear();
    peer.reports.clear();
  }
}

// The display does not answer unknown commands.
TEST(AlwaysOnProcessor, SessionsWithUnknownCommandsEndWhenItRestarts) {
  constexpr u16 kUnknown = 700;
  constexpr u32 kInterface = 9;
  host::DisplayMachine display;
  host::AlwaysOnPeer peer(display);
  display.session.boot();
  display.system.connect();
  u64 objects = 0;
  for (int start = 0; start < 3; ++start) {
    peer.begin();
    peer.publish_service("alsxtalk", kInterface);
    display.session.run_for(soc::kMillisecond);
    peer.send_command(kUnknown, kInterface);
    display.session.run_for(10 * soc::kMillisecond);
    const u64 before = std::exchange(objects, display.firmware_object_count());
    if (start == 2) {
      EXPECT_EQ(objects, before);
    }
  }
}

struct AlwaysOnDisplay : testing::Test {
  void enable_always_on_mode() {
    constexpr u32 kAlwaysOnMode = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, kAlwaysOnMode, true), CallStatus());
  }

  host::DisplayMachine display;
  host::DisplayDriver& driver = display.driver;
};

// A display that adapts its brightness to the ambient light while the host sleeps: 85 nits at 530 lux, 500 nits at 4290
// lux.
struct AdaptiveDisplay : AlwaysOnDisplay {
  AdaptiveDisplay() {
    constexpr u32 kLooksAfterItself = 1;
    display.boot();
    always_on.begin();
    display.session.run_until([&] { return display.panel.is_on(); });
    driver.registry.set_frame_timing();
    driver.connect();
    display.sessions(42).connect();
    EXPECT_EQ(display.sessions(42)["ltqroot-service"]
                  .command(LTQ::kLTQCommandAOTState, bytes_of(kLooksAfterItself))
                  .status,
              IoStatus::ok);
  }
  void set_brightness(u32 nits) {
    EXPECT_EQ(driver.link.call(host_calls::set_fixed_point, kBrightness, nits << 16), CallStatus());
    display.session.run_for(soc::kSecond / 5);
  }
  void let_host_sleep() {
    driver.link.call(host_calls::quiesce, false);
    display.session.management.set_host_power_state(KSQ_POWER_SLEEP);
    display.session.run_for(3 * soc::kSecond);
  }
  void wake_host() { display.session.management.set_host_power_state(KSQ_POWER_ON); }
  void change_light(u16 lux) {
    always_on.send_ambient_light(lux);
    display.session.run_for(6 * soc::kSecond);
  }

  static constexpr u32 kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  host::AlwaysOnPeer always_on{display};
};

// The panel refreshes itself and its link is down. When the ambient light changes, the display's coprocessor briefly
// starts the link to adjust the brightness.
TEST_F(AdaptiveDisplay, AdjustsASelfRefreshingPanelToTheAmbientLight) {
  driver.wait(driver.show({}, 0xFFFFFF));
  enable_always_on_mode();
  for (const u64 seconds : {1, 60}) {  // the next frame is due after this time
    driver.due = display.chip.ticks() + seconds * 24'000'000;
    driver.show({}, 0xFFFF00 + static_cast<u32>(seconds));
  }
  let_host_sleep();
  EXPECT_FALSE(display.link.is_up());

  u32 before = 0;
  for (const u16 lux : {530, 4290, 30}) {
    change_light(lux);
    const u32 level = display.panel.brightness();
    EXPECT_TRUE(lux == 30 ? level < before && level > 0 : level > before) << lux << ": " << level;
    EXPECT_TRUE(display.panel.is_on());
    EXPECT_FALSE(display.link.is_up()) << lux;  // the panel refreshes itself again
    before = level;
  }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// The brightness also follows the ambient light while the display is off. The display must have the right brightness as
// soon as it is switched on.
TEST_F(AdaptiveDisplay, AdjustsItsBrightnessWhileItIsOff) {
  set_brightness(300);
  driver.switch_power(false);
  let_host_sleep();
  for (const u16 lux : {30, 4290}) change_light(lux);
  wake_host();
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(driver.properties[kBrightness], 500u << 16);
}

// The host's first call after it has woken up may change the brightness again.
TEST_F(AdaptiveDisplay, SendsNoOldBrightnessScaleAfterASleep) {
  // With a correction of the white point, the scale depends on the brightness.
  constexpr u32 kWhitePoint = 9;
  constexpr s64 kOne = s64{1} << 32;
  const auto half_red =
      std::bit_cast<CoefficientBytes>(MatrixCoefficients{kOne / 2, 0, 0, 0, kOne, 0, 0, 0, kOne});
  EXPECT_EQ(driver.link.call(host_calls::set_coefficients, kWhitePoint, &half_red), CallStatus());
  driver.wait(driver.show({}, 0xFFFFFF));
  set_brightness(300);
  const u32 scale = driver.numbers["Brightness_Scale"];
  set_brightness(100);
  enable_always_on_mode();
  let_host_sleep();
  change_light(4290);
  wake_host();
  set_brightness(300);
  EXPECT_EQ(driver.numbers["Brightness_Scale"], scale);
}

// The panel keeps showing its picture by itself while the display's hardware is disabled.
struct SelfRefreshingPanel : AlwaysOnDisplay {
  void start_display() {
    display.boot();
    display.session.run_until([&] { return display.panel.is_on(); });
    driver.connect();
  }
};

// The host may stop and restart the panel's link in this state.
TEST_F(SelfRefreshingPanel, ShowsNewFramesAfterTheHostRestartedThePanelsLink) {
  start_display();
  EXPECT_TRUE(driver.wait(driver.show({}, 0xFFFFFF)).is_shown);
  host::PanelDriver panel(display);
  // The panel is already on, so this only notifies the host of the panel's mode.
  EXPECT_EQ(panel.start(), IoStatus::ok);
  display.sessions(38).connect();
  // Reports to the firmware that the host's service for link rates has started.
  host::AvSession(display.sessions(38), "pyxav-sac-zorc").command(1, 0x10);
  constexpr double kSecondRate = 907.2e6;
  const auto has_rate = [&] { return display.link.lane_rate() == kSecondRate; };
  EXPECT_EQ(panel.select_link_rate(1), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until(has_rate));
  enable_always_on_mode();
  driver.enable(false);
  display.session.run_for(soc::kSecond);
  EXPECT_FALSE(display.link.is_up());
  driver.enable(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 0xFF0000)).is_shown);
  EXPECT_TRUE(display.session.run_until(has_rate)) << "which disturbs no radio";
  driver.enable(false);
  display.session.run_for(soc::kSecond);
  EXPECT_EQ(panel.stop(), IoStatus::ok);
  driver.enable(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 0xFF00)).is_shown);
}

// One thread of the host switches off the panel's power while another one enables the display.
TEST_F(SelfRefreshingPanel, ShowsFramesAgainAfterLosingItsPowerAsTheDisplayWakes) {
  start_display();
  host::PanelDriver panel(display);
  for (u32 delay = 0; delay < 100; delay += 20) {  // microseconds
    EXPECT_TRUE(driver.wait(driver.show({}, 0xFFFFFF)).is_shown);
    enable_always_on_mode();
    driver.enable(false);
    display.session.run_for(soc::kSecond / 10);
    display.chip.schedule_after(delay * soc::kMicrosecond, [&] { ignore(panel.set_power(false)); });
    driver.enable(true);
    display.session.run_for(soc::kSecond / 5);
    EXPECT_EQ(panel.set_power(true), IoStatus::ok);
    display.session.run_for(soc::kSecond / 5);
    EXPECT_TRUE(driver.wait(driver.show({}, 1 + delay)).is_shown);
    ASSERT_EQ(display.pipe.picture.at(0, 0), 1 + delay);
  }
}

TEST_F(SelfRefreshingPanel, OnlySwapsWithPresentationTimesSurviveDisablingTheDisplay) {
  start_display();
  EXPECT_TRUE(driver.wait(driver.show({}, 0xFFFFFF)).is_shown);
  enable_always_on_mode();
  const u32 shown = driver.show({}, 1), queued = driver.show({}, 2), immediate = driver.start_swap();
  EXPECT_EQ(driver.submit(GXVSwap{.swap_id = immediate, .is_immediate = 1}, {}), CallStatus());
  driver.due = display.chip.ticks() + 12'000'000;  // in half a second
  const u32 later = driver.show({}, 3);
  driver.enable(false);
  EXPECT_TRUE(driver.wait(shown).is_shown);
  EXPECT_FALSE(driver.wait(queued).is_shown);
  EXPECT_FALSE(driver.wait(immediate).is_shown);
  EXPECT_FALSE(driver.completions.contains(later));
  driver.enable(true);
  EXPECT_TRUE(driver.wait(later).is_shown);
  EXPECT_EQ(display.pipe.picture.at(0, 0), 3u);
}

TEST_F(SelfRefreshingPanel, CanBeRequestedWhileTheDisplayIsOff) {
  start_display();
  driver.switch_power(false);
  display.session.run_for(soc::kSecond / 2);
  enable_always_on_mode();
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 0xFFFFFF)).is_shown);
  driver.enable(false);
  display.session.run_for(soc::kSecond / 2);
  EXPECT_TRUE(display.panel.is_on());
  EXPECT_FALSE(display.link.is_up());
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// The host disables the display without waiting for the first picture. The panel must receive its brightness before its
// link is switched off.
TEST_F(SelfRefreshingPanel, IsLitEvenIfTheDisplayIsDisabledDuringItsFirstPicture) {
  start_display();
  driver.link.call(host_calls::set_fixed_point, static_cast<u32>(GXV::RuntimeProperty::brightnessLevel),
                   300u << 16);
  driver.switch_power(false);
  driver.switch_power(true);
  enable_always_on_mode();
  display.session.run_for(soc::kSecond / 10);  // the panel starts
  driver.show({{filled(driver, 396, 484, 0xFF'FFFF)}});
  driver.enable(false);
  display.session.run_for(soc::kSecond / 10);
  EXPECT_FALSE(display.link.is_up());
  EXPECT_NE(display.panel.brightness(), 0u);
}

// The firmware starts again before the host has used the display, and the host's request arrives while the panel is being
// switched on.
TEST_F(SelfRefreshingPanel, CanBeRequestedDuringTheDisplaysStart) {
  for (int start = 0; start < 12; ++start) {
    SCOPED_TRACE(start);
    driver.reset_connection();
    display.session.boot();
    display.session.run_for(start * 700 * soc::kMicrosecond);
    display.sessions(35).connect();
    EXPECT_EQ(display.boot_loader.start_display(), IoStatus::ok);
    driver.connect();
    enable_always_on_mode();
  }
}

TEST_F(SelfRefreshingPanel, TurnsOffWhenTheHostDisablesPowerOrStopsItsDriver) {
  start_display();
  const auto enable = [&](bool on) {
    driver.enable(on);
    display.session.run_for(soc::kSecond / 2);
  };
  for (const bool stops : {false, true, false}) {
    EXPECT_TRUE(driver.wait(driver.show({}, 0xFFFFFF)).is_shown);
    enable_always_on_mode();
    enable(false);
    EXPECT_TRUE(display.panel.is_on());
    if (stops)
      driver.link.call(host_calls::stop);
    else
      driver.switch_power(false);
    display.session.run_for(soc::kSecond / 2);
    EXPECT_FALSE(display.panel.is_on()) << stops;
    if (stops) {
      EXPECT_TRUE(driver.link.call(host_calls::start_tarmac_gated));
    }
    driver.switch_power(true);
    enable(true);
    EXPECT_TRUE(display.panel.is_on());
  }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}
}  // namespace
