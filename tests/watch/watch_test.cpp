// needs: images/hubfw images/sensefw_wx73 images/sensefw_wx74 images/dispfw
// Runs all images of a worn watch together.
#include "host/watch/watch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "common/reader.h"
#include "host/describe.h"
#include "host/hub/haptics.h"
#include "hub/application/protocol.h"
#include "hub/audio/exposure/protocol.h"
#include "hub/haptics/protocol.h"
#include "hub/motion/core/commands.h"
#include "sense/heart_rate/protocol.h"
#include "sense/platform/links/mbox_tl.h"

namespace {
using host::Watch;

// Makes an image or a host slow, or lets it sleep, while another image restarts.
struct Pause {
  const char* what;
  void (*begin)(Watch& watch);
  void (*end)(Watch& watch) = [](Watch&) {};
};

void request_sleep(host::Machine& machine) { machine.session.management.request_power(KSQ_POWER_SLEEP); }

constexpr Pause kPauses[] = {
    {"nobody rests", [](Watch&) {}},
    {"the sensing image's host is slow",
     [](Watch& watch) { watch.sensing->host.sleep_for(300 * soc::kMillisecond); }},
    {"the always-on image's host reads nothing", [](Watch& watch) { watch.hub.driver.stop(); },
     [](Watch& watch) { watch.hub.driver.start(); }},
    {"the always-on image's host sleeps", [](Watch& watch) { watch.put_host_to_sleep(watch.hub); },
     [](Watch& watch) { watch.wake_host(watch.hub); }},
    {"the display's host sleeps", [](Watch& watch) { watch.put_host_to_sleep(*watch.display); },
     [](Watch& watch) { watch.wake_host(*watch.display); }},
    {"the display sleeps", [](Watch& watch) { request_sleep(*watch.display); },
     [](Watch& watch) {
       if (watch.display->chip.core.is_off()) watch.display->chip.start(chip::kRamAddress);
     }},
};

struct WatchTest : testing::Test {
  WatchTest() {
    change_light();
    watch.boot();
    watch.start_host_services();
  }

  template <typename Number>
  Number up_to(Number most) {
    return std::uniform_int_distribution<Number>(0, most)(random);
  }
  void run_for_up_to(soc::Time milliseconds) { watch.run_for(up_to(milliseconds) * soc::kMillisecond); }

  // Returns whether the condition is true within the given time; checks twice a second.
  template <typename Condition>
  bool becomes_true(double seconds, Condition holds) {
    for (; seconds > 0; seconds -= 0.5) {
      if (holds()) return true;
      watch.run_for(500 * soc::kMillisecond);
    }
    return holds();
  }

  // When the crown changes its direction, the first detents are lost to mechanical play.
  void expect_crown_detents() {
    const u32 felt = watch.detent_count();
    watch.turn_crown(felt % 2 ? 180 : -180, 0.5);
    watch.run_for(50 * soc::kMillisecond);
    EXPECT_GE(watch.detent_count(), felt + 7) << "of nine or ten";
  }
  // Changes the light so much that the display adjusts its brightness.
  void change_light() {
    constexpr double kIndoors = 530, kDark = 30;
    watch.set_ambient_light(watch.hub.board.environment.light.lux == kDark ? kIndoors : kDark);
  }
  void expect_brightness_is_right() {
    const double nits = watch.hub.board.environment.light.lux > 100 ? 85 : 16.5;
    EXPECT_TRUE(becomes_true(8, [&] { return std::abs(watch.brightness() - nits) < 2; }))
        << watch.brightness() << " nits instead of " << nits;
  }
  void expect_pulse_is_right() {
    const u32& measured = watch.reported.heart_rate.beats_per_minute;
    EXPECT_TRUE(becomes_true(30, [&] { return std::abs(measured - watch.pulse) < 4; }))
        << measured << " instead of " << watch.pulse;
  }

  // Restarts an image in the middle of its work, and possibly another one at the same time.
  void reload_firmware(host::Machine& machine, host::Machine& other, const Pause& pause) {
    watch.turn_crown(30, 0.2);
    pause.begin(watch);
    run_for_up_to(100);
    watch.reload_firmware(machine);
    run_for_up_to(100);
    if (&other != &machine) watch.reload_firmware(other);
    ASSERT_TRUE(watch.simulation.run_until([&] { return machine.session.is_up() && other.session.is_up(); }));
    run_for_up_to(300);
    pause.end(watch);
    run_for_up_to(100);
    watch.start_host_services(machine);
    if (&other != &machine) watch.start_host_services(other);
  }

  Watch watch{{"hubfw", "sensefw_wx74", "dispfw"}};
  std::mt19937 random{1};
};

// The sensing image detects a restart of the sensor hub only when it sends something to the hub. Here, the first
// message after the restart is the report of a detent, which must not be lost.
TEST_F(WatchTest, FirstCrownStepAfterASensorHubRestartIsReported) {
  host::SensingHost& host = watch.sensing->host;
  // The optical devices accept a mode as soon as the optical sensor has started.
  for (const CommInterface device : {kTelurix, kFerrane})
    ASSERT_TRUE(becomes_true(2, [&] { return host.set(device, 0, {0}).status == IoStatus::ok; }));
  const auto reported_detents = [&] {
    constexpr u8 kMessages = 0x65, kOfDetents = 2;
    const auto bytes = host.get(kComm, kMessages).data;
    Reader reader(std::as_bytes(std::span(bytes)));
    reader.read_bytes(kOfDetents * sizeof(mbox_tl_stats));
    const auto messages = reader.read<mbox_tl_stats>();
    return messages.commands + messages.failed_commands;
  };
  watch.turn_crown(90, 0.5);
  ASSERT_GE(watch.detent_count(), 4u);
  const u32 detents_before = reported_detents();
  watch.restart(watch.hub);
  watch.turn_crown(90, 0.5);
  watch.run_for(50 * soc::kMillisecond);
  EXPECT_GE(watch.detent_count(), 4u);
  EXPECT_EQ(watch.detent_count(), reported_detents() - detents_before);
}

// The sensing image copies its reports to the host's memory with a DMA controller that the always-on image powers. This
// power is off while the always-on image starts.
TEST_F(WatchTest, TouchesAreReportedWhileTheAlwaysOnImageRestarts) {
  watch.sensing->host.receive_through_ring(8192);
  watch.run_for(soc::kSecond);
  watch.reload_firmware(watch.hub);
  for (u32 touches = 1; touches <= 3; ++touches) {
    watch.touch({11, 15}, 0.1);
    watch.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(watch.reported.touches, touches);
  }
}

// When the always-on image restarts, it clears the rings in its memory. If the sensing image is sending a message at
// that moment, it still stores its new position there. This message requests power for copying a touch to the host.
TEST_F(WatchTest, TouchIsReportedAlthoughTheAlwaysOnImageRestartsDuringAMessage) {
  const auto position = [&]() -> u32& {
    constexpr u64 kWriteIndex = 128;  // of the first ring, which is for such requests
    return watch.hub.session.variable("HMX_sensing_region", 12'288).at<u32>(kWriteIndex);
  };
  host::SensingHost& host = watch.sensing->host;
  for (const CommInterface device : {kMerva, kTelurix, kFerrane})  // they would also send messages
    ASSERT_TRUE(
        becomes_true(2, [&] { return host.set(device, kDeviceModeReportId, {0}).status == IoStatus::ok; }));
  host.receive_through_ring(8192);
  ASSERT_EQ(host.set(kComm, kSetWakeMode, {kWakeByReport}).status, IoStatus::ok);
  watch.run_for(soc::kSecond);
  const u32 before = position();
  watch.sensing->touch->scan([](double) { return std::vector<soc::Finger>{{11, 15}}; });
  ASSERT_TRUE(watch.sensing->session.run_until([&] { return position() != before; }));
  watch.reload_firmware(watch.hub);
  watch.run_for(soc::kMillisecond);
  position() = 64;
  watch.run_for(2 * soc::kSecond);
  EXPECT_EQ(watch.reported.touches, 1u);
}

// The second restart comes after the sensing image has asked for new links, and before they are set up.
TEST_F(WatchTest, CrownWorksAfterTheAlwaysOnImageRestartsTwice) {
  watch.reload_firmware(watch.hub);
  watch.turn_crown(90, 0.055);
  watch.restart(watch.hub);
  watch.run_for(soc::kSecond);
  expect_crown_detents();
}

// The sensing image evaluates the light together with the wrist's acceleration, which the always-on image measures.
TEST(FirstGenerationWatch, MissesNoHeartBeatWhileTheAlwaysOnImageRestarts) {
  Watch watch({"hubfw", "sensefw_wx73"});
  watch.boot();
  host::SensingHost& host = watch.sensing->host;
  ASSERT_EQ(host.trigger(kOptical), IoStatus::ok);
  watch.run_for(50 * soc::kMillisecond);
  ASSERT_EQ(host.set(kTelurix, kDeviceModeReportId, {kBeatMode}).status, IoStatus::ok);
  std::vector<double> beats;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report)) beats.push_back(beat->time);
  };
  watch.run_for(3 * soc::kSecond);
  watch.reload_firmware(watch.hub);
  watch.run_for(4 * soc::kSecond);
  EXPECT_GE(beats.size(), 5u);
  for (std::size_t i = 1; i < beats.size(); ++i) EXPECT_NEAR(beats[i] - beats[i - 1], 60 / watch.pulse, 0.05);
}

// The always-on image plays a click for each detent of the crown. It needs no help from its host for this.
TEST_F(WatchTest, WearerFeelsTheCrownsDetentsAlsoWhileTheHostSleeps) {
  constexpr HapticChannelSettings kClick{.gains = {80 << 16, 0}, .assets = {0, kNoAsset}};
  host::HubHaptics haptics(watch.hub.driver);
  ASSERT_EQ(watch.hub.controller.connect(), IoStatus::ok);
  watch.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
  ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  ASSERT_EQ(watch.hub.driver.service("bev-haptics-manager").set(kChannelSettings, std::array{kClick, kClick}),
            IoStatus::ok);
  for (const bool is_host_asleep : {false, true}) {
    if (is_host_asleep) {
      watch.put_host_to_sleep(watch.hub);
      watch.wake_host(watch.hub);  // before the image has acknowledged the sleep
      watch.put_host_to_sleep(watch.hub);
    }
    watch.run_for(soc::kSecond / 5);
    watch.hub.board.motor.pulses.clear();
    watch.turn_crown(is_host_asleep ? 180 : -180, 0.5);
    watch.run_for(soc::kSecond / 10);
    EXPECT_NEAR(static_cast<double>(watch.hub.board.motor.pulses.size()), 9, 1) << is_host_asleep;
  }
}

// The day has three equal parts; in the last two the memory use must no longer change.
TEST_F(WatchTest, MemoryUseStopsGrowingWithinADay) {
  const auto free_memory = [](host::Machine& machine) {
    EXPECT_TRUE(machine.session.refresh_reports());
    return machine.session.io_reports.channel("KQHPFREE").value().elements.at(0).value;
  };
  // The user talks all the time.
  watch.hub.board.microphone.sound = [](double seconds) { return 0.1 * std::sin(2764 * seconds); };
  host::HubService& loudness = watch.hub.driver.service("bev-envsense");
  ASSERT_EQ(loudness.set(kExposureConfiguration, ExposureConfiguration{.period = 1000, .duration = 200}),
            IoStatus::ok);
  ASSERT_EQ(loudness.command(kStartMeasuring).status, IoStatus::ok);

  const std::array<host::Machine*, 2> sleepers{&watch.hub, watch.display.get()};
  // If the sensing image announces its crash log before the host is ready, the always-on image forwards it after 2 s.
  watch.run_for(2 * soc::kSecond);
  std::vector<u64> free;
  for (int part = 0; part < 3; ++part) {
    const u32 touches = watch.reported.touches;
    watch.hub.board.start_movements({{soc::Wrist::walking, 8}, {soc::Wrist::raised, 0.8}});
    watch.simulate_idle();
    watch.run_for(soc::kSecond);
    for (host::Machine* const machine : sleepers) machine->session.mailbox.transcript.clear();
    watch.run_for(8 * soc::kSecond);
    for (host::Machine* const machine : sleepers)
      for (const host::MailboxTransfer& traffic : machine->session.mailbox.transcript)
        ADD_FAILURE() << "a host is woken: " << host::to_text(traffic, machine->session.protocols);
    watch.simulate_wearer_actions();
    expect_crown_detents();
    const auto now = [&] { return static_cast<double>(watch.hub.chip.now()) / soc::kSecond; };
    EXPECT_NEAR(watch.last_detent_time(), now(), 0.15) << "by the sensing image's clock";
    ASSERT_EQ(watch.hub.driver.service("qvra").command(kMotionCommandCode, bytes_of(Ping{})).status,
              IoStatus::ok);
    watch.run_for(soc::kMillisecond);
    EXPECT_NEAR(watch.reported.time, now(), 0.002) << "by the always-on image's clock";
    host::DisplayDriver& driver = watch.display->driver;
    constexpr u32 kTicks = 24'000'000;
    driver.due = watch.display->chip.ticks() + kTicks / 5;
    const double due = now() + 0.2;
    const host::DisplayDriver::Completion shown = driver.wait(driver.show({}, 0x203040 + part));
    EXPECT_NEAR(static_cast<double>(shown.time) / soc::kSecond, due, 0.04) << "by the display's clock";
    driver.due = 0;
    watch.touch({11, 15}, 0.1);
    watch.run_for(soc::kSecond / 10);
    EXPECT_EQ(watch.reported.touches, touches + 1);
    EXPECT_FALSE(loudness.reports.empty()) << "the loudness is not reported";
    loudness.reports.clear();
    for (host::Machine* const machine : sleepers) free.push_back(free_memory(*machine));
  }
  EXPECT_GT(watch.reported.steps, 20u);
  EXPECT_EQ(free[4], free[2]) << "bytes of the always-on image";
  EXPECT_EQ(free[5], free[3]) << "bytes of the display's";

  const auto list = watch.hub.driver.service("HMXApp").get(kEndpointList).data;
  ASSERT_FALSE(list.empty());
  for (Reader endpoints(list); endpoints.remaining() >= sizeof(EndpointInfo);) {
    const auto endpoint = endpoints.read<EndpointInfo>();
    EXPECT_EQ(endpoint.not_written + endpoint.not_stored + endpoint.not_replayed, 0u)
        << "lost reports of " << endpoint.name;
  }
}

// Restarts the images again and again while the watch is worn, at random moments of their work.
TEST_F(WatchTest, WorksAfterARestartOfAnyCoprocessor) {
  std::pair<const char*, host::Machine*> images[] = {{"the sensing image", watch.sensing.get()},
                                                     {"the display", watch.display.get()},
                                                     {"the always-on image", &watch.hub}};
  for (int round = 0; round < 3; ++round) {
    std::ranges::shuffle(images, random);
    watch.pulse = watch.pulse < 70 ? 80 : 62;
    for (const auto& [name, machine] : images) {
      const auto& [other_name, other] = images[up_to(std::size(images) - 1)];
      const Pause& pause = kPauses[up_to(std::size(kPauses) - 1)];
      SCOPED_TRACE(std::string(name) + " starts again, then " + other_name + ", while " + pause.what);
      const bool light_changes_later = up_to(1);
      if (!light_changes_later) change_light();
      ASSERT_NO_FATAL_FAILURE(reload_firmware(*machine, *other, pause));
      if (light_changes_later) change_light();
      expect_crown_detents();
      watch.set_crown_mode(host::CrownMode::none);  // the crown needs the most simulation time
      expect_brightness_is_right();
      watch.set_crown_mode(host::CrownMode::rotation);
    }
    watch.simulate_idle();
    expect_pulse_is_right();
    watch.simulate_wearer_actions();
  }
}
}  // namespace
