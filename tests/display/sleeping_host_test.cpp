// needs: images/dispfw
// Frames that the host submits before it sleeps. They are displayed at their presentation times while the host is
// asleep.
#include <gtest/gtest.h>

#include <random>

#include "display/pipeline/panel/dimming_records.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "tests/display/surfaces.h"

namespace {
struct SleepingHost : testing::Test {
  SleepingHost() {
    machine.boot();
    machine.session.run_until([&] { return machine.panel.is_on(); });
    driver.registry.node["temperature-feed"] = {1};
    driver.registry.set_frame_timing();
    driver.connect();
    const u32 stays_on = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, stays_on, true), CallStatus());
  }
  u32 queue_frame(u32 colour, soc::Time delay, bool keeps_frame_on_screen = false) {
    constexpr u64 kTicksPerMicrosecond = 24;
    const GXVSwap swap{
        .presentation_time = machine.chip.core.ticks() + delay / soc::kMicrosecond * kTicksPerMicrosecond,
        .swap_id = driver.start_swap(),
        .enabled = kSwapHasBackgroundColour,
        .colour = colour,
        .keeps_frame_on_screen = keeps_frame_on_screen};
    EXPECT_EQ(driver.link.call(host_calls::swap_submit_pyx, &swap, nullptr, nullptr, nullptr, nullptr,
                               std::array<u64, kSwapLayerCount>{}, false, 0.0, 0, Out<bool>{nullptr}),
              CallStatus());
    return swap.swap_id;
  }
  void set_host_power_state(u32 state) {
    machine.session.management.set_host_power_state(state);
    EXPECT_TRUE(
        machine.session.run_until([&] { return machine.session.management.host_power_state() == state; }));
  }
  void fall_asleep() {
    driver.link.call(host_calls::quiesce, false);
    set_host_power_state(KSQ_POWER_SLEEP);
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST_F(SleepingHost, FramesAreDisplayedAtTheirPresentationTimes) {
  const soc::Time start = machine.chip.now();
  for (u32 i = 1; i <= 3; ++i) queue_frame(i, i * soc::kSecond);
  std::map<u32, soc::Time> shown;
  machine.pipe.on_picture = [&](const soc::Picture& picture) {
    shown.try_emplace(picture.at(0, 0), machine.chip.now() - start);
  };
  fall_asleep();
  // Between the frames, the panel refreshes itself, and its link is off.
  for (u32 i = 1; i <= 3; ++i) {
    machine.session.run_for(i == 1 ? 3 * soc::kSecond / 2 : soc::kSecond);
    EXPECT_FALSE(driver.link.state().has_timings || machine.link.is_up()) << i;
    EXPECT_TRUE(machine.panel.is_on());
  }
  machine.session.run_for(soc::kSecond);
  for (u32 i = 1; i <= 3; ++i) {
    ASSERT_TRUE(shown.contains(i)) << i;
    EXPECT_NEAR(static_cast<double>(shown[i]) / soc::kSecond, i, 0.06);
  }
  EXPECT_TRUE(driver.completions.empty());  // the firmware does not wake the host to send reports
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return driver.completions.size() == 3; }));
  EXPECT_TRUE(driver.wait(driver.show({}, 4)).is_shown);
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// The host may disable the display before it sleeps, because the panel refreshes itself between the frames.
TEST_F(SleepingHost, FramesOfADisabledDisplayAreDisplayed) {
  const auto shows = [&](u32 colour) { return machine.pipe.picture.at(0, 0) == colour; };
  queue_frame(1, soc::kSecond / 2);
  driver.enable(false);
  fall_asleep();
  EXPECT_TRUE(machine.session.run_until([&] { return shows(1); }, soc::kSecond));
  machine.session.run_for(soc::kSecond / 5);
  EXPECT_FALSE(machine.link.is_up());
  set_host_power_state(KSQ_POWER_ON);
  machine.session.run_for(soc::kSecond / 5);
  EXPECT_FALSE(machine.link.is_up());  // the display stays disabled
  driver.enable(true);
  EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
}

// The display must switch its link off immediately, whether the next frame is due much later or there is none.
TEST_F(SleepingHost, LinkToThePanelTurnsOffAsSoonAsTheHostSleeps) {
  for (const bool leaves_frame : {true, false}) {
    EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
    const soc::Time due = machine.chip.now() + 5 * soc::kSecond;
    if (leaves_frame) queue_frame(2, 5 * soc::kSecond);
    fall_asleep();
    machine.session.run_for(soc::kSecond / 2);
    EXPECT_FALSE(driver.link.state().has_timings || machine.link.is_up());
    EXPECT_TRUE(machine.panel.is_on());
    if (leaves_frame) {
      EXPECT_TRUE(
          machine.session.run_until([&] { return machine.pipe.picture.at(0, 0) == 2; }, 5 * soc::kSecond));
      EXPECT_NEAR(static_cast<double>(machine.chip.now()) / soc::kSecond,
                  static_cast<double>(due) / soc::kSecond, 0.06);
    }
    set_host_power_state(KSQ_POWER_ON);
  }
  EXPECT_TRUE(driver.wait(driver.show({}, 3)).is_shown);
}

// While the display is on, the pipe receives a frame up to 50 ms before its presentation time. The timer that wakes the
// display for this frame expires later. It must not keep the display on.
TEST_F(SleepingHost, LinkToThePanelTurnsOffAfterAnEarlyFrame) {
  for (soc::Time delay = 90 * soc::kMillisecond; delay < soc::kSecond / 7; delay += 10 * soc::kMillisecond) {
    EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
    queue_frame(2, delay);
    queue_frame(3, delay + 60 * soc::kMillisecond);
    fall_asleep();
    machine.session.run_for(soc::kSecond / 2);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), 3u);
    EXPECT_FALSE(machine.link.is_up()) << delay;
    set_host_power_state(KSQ_POWER_ON);
  }
}

// When the host goes to sleep, the pipe may already have received one of the two frames before the pause.
TEST_F(SleepingHost, LinkToThePanelTurnsOffAfterFramesThatBeganEarlier) {
  for (soc::Time delay = 0; delay < 60 * soc::kMillisecond; delay += 5 * soc::kMillisecond) {
    EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
    queue_frame(2, 40 * soc::kMillisecond);
    queue_frame(3, 60 * soc::kMillisecond);
    const u32 far = queue_frame(4, 5 * soc::kSecond);
    machine.session.run_for(delay);
    fall_asleep();
    machine.session.run_for(soc::kSecond / 2);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), 3u);
    EXPECT_FALSE(machine.link.is_up()) << delay;
    set_host_power_state(KSQ_POWER_ON);
    EXPECT_EQ(driver.link.call(host_calls::cancel_swap, far), CallStatus());
  }
}

// Another client than the host's driver may change the brightness. The panel must not wait for the next frame to apply
// it.
TEST_F(SleepingHost, NewBrightnessIsAppliedImmediately) {
  constexpr u32 kBrightness = 1;
  // Arguments of the trace event when the display must stay awake, and when it may sleep again.
  constexpr u64 kTaken = 0x3000'0AE5, kGivenBack = 0x3000'0AF0;
  const soc::Time start = machine.chip.now();
  machine.session.kdebug.start();
  queue_frame(1, soc::kSecond);
  queue_frame(2, 10 * soc::kSecond);
  driver.link.call(host_calls::quiesce, false);
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_FALSE(driver.link.state().has_timings || machine.link.is_up());
  for (const auto& [nits, level] : {std::pair(300, 492u), {100, 299u}}) {
    const BootParameter brightness{.id = kBrightness, .values = {u64(nits) << 16}, .count = 1};
    EXPECT_EQ(machine.boot_loader.request(kBootSetParameter, brightness), IoStatus::ok);
    EXPECT_TRUE(
        machine.session.run_until([&] { return machine.panel.brightness() == level; }, soc::kSecond / 5))
        << machine.panel.brightness();
    machine.session.run_for(soc::kSecond);
    EXPECT_FALSE(driver.link.state().has_timings || machine.link.is_up());
  }
  ASSERT_TRUE(
      machine.session.run_until([&] { return machine.pipe.picture.at(0, 0) == 2; }, 8 * soc::kSecond));
  EXPECT_NEAR(static_cast<double>(machine.chip.now() - start) / soc::kSecond, 10, 0.06);
  machine.session.kdebug.request_new_events();
  machine.session.run_for(soc::kMillisecond);
  const auto count = [&](u64 what) {
    return std::ranges::count_if(machine.session.kdebug.events, [&](const KdebugEvent& event) {
      return event.id == 0x3180'01C0 && event.arguments[0] == what;
    });
  };
  EXPECT_GT(count(kTaken), 0);
  EXPECT_EQ(count(kTaken), count(kGivenBack));
}

// The ambient light can change while the host is awake, but has disabled the display. The host can also limit the
// brightness then.
TEST_F(SleepingHost, BrightnessSetWhileTheDisplayWasDisabledIsApplied) {
  using enum GXV::RuntimeProperty;
  const struct {
    GXV::RuntimeProperty property;
    u32 nits, level;
  } changes[] = {{brightnessLevel, 300, 492}, {brightnessLevel, 100, 299}, {blNitsCap, 50, 218}};
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  driver.enable(false);
  for (const auto& [property, nits, level] : changes) {
    EXPECT_EQ(driver.link.call(host_calls::setProp, static_cast<u32>(property), nits << 16), CallStatus());
    fall_asleep();
    machine.session.run_for(soc::kSecond / 5);
    EXPECT_EQ(machine.panel.brightness(), level);
    EXPECT_FALSE(machine.link.is_up());
    set_host_power_state(KSQ_POWER_ON);
    queue_frame(2, 60 * soc::kSecond);
  }
}

// The host changes the picture's brightness or colours immediately before it disables the display.
TEST_F(SleepingHost, SettingsThatNoFrameHasAppliedAreApplied) {
  EXPECT_TRUE(driver.wait(driver.show({{filled(driver, 396, 484, 0xFF'FFFF)}})).is_shown);
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  driver.enable(false);
  fall_asleep();
  machine.session.run_for(soc::kSecond / 5);
  EXPECT_NE(machine.pipe.picture.at(0, 0), 0xFF'FFFFu);
  EXPECT_FALSE(machine.link.is_up());
}

// The display is switched off and on between the frames. The layers must keep the host's dimming factor.
TEST_F(SleepingHost, QueuedFramesKeepTheDimmingFactor) {
  const host::Surface white = filled(driver, 396, 484, 0xFF'FFFF);
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  EXPECT_TRUE(driver.wait(driver.show({{white}})).is_shown);
  const u32 dimmed = machine.pipe.picture.at(0, 0);
  EXPECT_NE(dimmed, 0xFF'FFFFu);
  driver.due = machine.chip.ticks() + 24'000'000;
  driver.show({{filled(driver, 396, 484, 0xFF'FF00)}});
  fall_asleep();
  machine.session.run_for(3 * soc::kSecond / 2);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), dimmed & 0xFF'FF00);
}

// The next frame may be due before the display has switched its link off after the previous frame.
TEST_F(SleepingHost, FramesInQuickSuccessionAreDisplayedOnTime) {
  constexpr u32 kFrames = 30;
  std::mt19937 random(1);
  std::map<u32, soc::Time> due, shown;
  soc::Time next = machine.chip.now() + soc::kSecond / 4;
  for (u32 i = 1; i <= kFrames; ++i) {
    due[i] = next += (20 + random() % 120) * soc::kMillisecond;
    queue_frame(i, next - machine.chip.now());
  }
  machine.pipe.on_picture = [&](const soc::Picture& picture) {
    shown.try_emplace(picture.at(0, 0), machine.chip.now());
  };
  fall_asleep();
  machine.session.run_for(next + soc::kSecond / 10 - machine.chip.now());
  for (u32 i = 1; i <= kFrames; ++i) {
    ASSERT_TRUE(shown.contains(i)) << i;
    EXPECT_NEAR(static_cast<double>(shown[i]) / soc::kSecond, static_cast<double>(due[i]) / soc::kSecond,
                0.05);
  }
  EXPECT_FALSE(driver.link.state().has_timings);
}

// While a frame is being shown, the host announces that it will sleep, but then stays awake.
TEST(WakefulHost, CanStayAwakeAfterAnnouncingItsSleep) {
  host::DisplayMachine machine;
  machine.session.boot();
  host::DisplayDriver& driver = machine.driver;
  driver.connect();
  driver.wait(driver.show({}, 1));
  for (u32 i = 2; i < 5; ++i) {
    const u32 under_way = driver.show({}, i);
    driver.link.call(host_calls::quiesce, false);
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_TRUE(driver.wait(driver.show({}, 10 * i)).is_shown);
    EXPECT_TRUE(driver.completions.contains(under_way));
  }
  driver.link.call(host_calls::quiesce, false);
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON}) {
    machine.session.management.set_host_power_state(state);
    EXPECT_TRUE(
        machine.session.run_until([&] { return machine.session.management.host_power_state() == state; }));
  }
  EXPECT_TRUE(driver.wait(driver.show({}, 7)).is_shown);
}

// The host announces that it will sleep while frames are queued for later, but then stays awake. The firmware must send
// the reports about these frames and request the temperature again.
TEST_F(SleepingHost, ReceivesFrameReportsAfterCancellingItsSleep) {
  u32 questions = 0;
  driver.link.answer(driver_calls::read_u64, [&](u32, const HostRegistryKey&, InOut<u64>, u32) {
    ++questions;
    return u32{1};
  });
  queue_frame(1, soc::kSecond);
  const u32 far = queue_frame(2, 20 * soc::kSecond);
  driver.link.call(host_calls::quiesce, false);
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_TRUE(driver.completions.empty());
  EXPECT_EQ(questions, 0u);
  EXPECT_EQ(driver.link.call(host_calls::cancel_swap, far), CallStatus());
  for (u32 i = 3; i < 6; ++i) EXPECT_TRUE(driver.wait(driver.show({}, i)).is_shown) << i;
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_GE(questions, 4u);
  set_host_power_state(KSQ_POWER_SLEEP);
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_FALSE(driver.link.state().has_timings || machine.link.is_up());  // the panel refreshes itself
}

// Reports must wait until the host wakes up, but frames must not wait for reports.
TEST_F(SleepingHost, ReceivesNoCallsUntilItWakesUp) {
  constexpr u32 kFrames = 4;
  u32 changes = 0, questions = 0;
  driver
      .start_burn_in_tracking();  // also starts normal mode, in which the display's controller shows the frames
  driver.link.answer(driver_calls::keeps_frame_on_screen, [&](bool) { ++changes; });
  for (u32 i = 1; i <= kFrames; ++i) queue_frame(i, i * soc::kSecond * 5 / 4, i != 2);
  const u32 cancelled = queue_frame(0, 8 * soc::kSecond);
  EXPECT_EQ(driver.link.call(host_calls::cancel_swap, cancelled), CallStatus());
  // During the second after `quiesce`, the dimming of the layers ends in small steps, and the panel's brightness
  // compensates for each step.
  constexpr u32 kBrightness = 1;
  EXPECT_EQ(driver.link.call(host_calls::set_parameters, kBrightness, {300u << 16}, 1), CallStatus());
  constexpr DimmingRampRecord kRamp{.version = 1, .floor = 1 << 16, .steps_down = 60, .steps_up = 60};
  EXPECT_EQ(driver.set_record(37, kRamp), CallStatus());
  for (const float part : {0.5f, 1.0f}) driver.link.call(host_calls::set_dimming_factor, part);
  fall_asleep();
  machine.session.run_for(11 * soc::kSecond / 2);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), kFrames);
  EXPECT_EQ(changes, 0u);
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return driver.completions.size() == kFrames + 1; }));
  EXPECT_FALSE(driver.completions.at(cancelled).is_shown);
  EXPECT_TRUE(machine.session.run_until([&] { return changes == 1; }));
  driver.link.answer(driver_calls::read_u64, [&](u32, const HostRegistryKey&, InOut<u64>, u32) {
    ++questions;
    return u32{1};
  });
  machine.session.run_for(5 * soc::kSecond / 2);
  EXPECT_EQ(questions, 2u);  // number of requests for the temperature
}

// When only the host itself sleeps, the display stays on. Before the host also switches off the display's coprocessor,
// it requests that the panel be switched off.
TEST_F(SleepingHost, PanelIsOffWhileItsCoprocessorHasNoPower) {
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  queue_frame(2, soc::kSecond);
  driver.link.call(host_calls::quiesce, true);
  EXPECT_FALSE(machine.panel.is_on());
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_FALSE(machine.panel.is_on() || machine.chip.power_manager.is_on(chip::kDisplayPipePowerRegister));
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}
}  // namespace
