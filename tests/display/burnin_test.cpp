// needs: images/dispfw
// Burn-in compensation: an aged panel must still show an even picture, also after a restart.
#include <gtest/gtest.h>

#include <cmath>

#include "display/burnin/exposure.h"
#include "display/burnin/processor/statistics.h"
#include "display/compensation/records.h"
#include "display/registry/runtime_properties.h"
#include "host/display/panel_driver.h"
#include "tests/display/surfaces.h"

namespace {
constexpr u32 kWidth = 396, kHeight = 484, kSamples = kWidth * kHeight;
constexpr u32 kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel),
              kOwnSum = static_cast<u32>(GXV::RuntimeProperty::enableSBIM);
constexpr u32 kGrey = 0x80'8080;

// The parameter contains the boot arguments. They select whether the firmware or the host stores the history of the
// panel's wear.
struct PanelAgeing : testing::TestWithParam<const char*> {
  struct Run {
    explicit Run(bool controller_runs_frames = false, std::span<const u32> first_compensation = {}) {
      machine.session.image.patches().set('bArg', GetParam());
      machine.session.boot();
      if (!first_compensation.empty()) provide_compensation(first_compensation);
      if (controller_runs_frames) driver.registry.set_frame_timing();
      driver.connect();
      driver.link.call(host_calls::set_fixed_point, kBrightness, 650 << 16);
      machine.pipe.panel.ages = true;
    }
    // Like the boot loader, gives the firmware the last compensation, and memory for the compensation tables.
    void provide_compensation(std::span<const u32> compensation) {
      const host::Buffer image = machine.session.memory.allocate((compensation.size() + 1) * sizeof(u32));
      image.at<u32>(0) = static_cast<u32>(compensation.size());
      std::ranges::copy(compensation, &image.at<u32>(sizeof(u32)));
      tables = machine.session.memory.allocate(4 << 20);
      EXPECT_EQ(machine.boot_loader.provide_resource(kBootWorkMemoryIndex, tables), IoStatus::ok);
      EXPECT_EQ(machine.boot_loader.provide_resource(kBootBurnInCompensationIndex, image), IoStatus::ok);
    }

    host::DisplayMachine machine;
    host::DisplayDriver& driver = machine.driver;
    host::Buffer tables;
  };

  // Shows a watch face for an hour: white digits that never move, and a moving hand.
  static void show_an_hour(Run& run, const host::Surface& face) {
    for (u32 i = 0; i < 30; ++i) {
      run.driver.wait(run.driver.show({{face}}, i % 2));
      run.machine.session.run_for(120 * soc::kSecond);
    }
    run.driver.wait(run.driver.show({}));  // a frame's wear is counted only when the next frame follows
    run.machine.session.run_for(soc::kSecond);
  }
  static host::Surface face(host::DisplayDriver& driver) {
    const host::Surface surface = driver.allocate(kWidth, kHeight - 4);
    for (u32 y = 0; y < kHeight - 4; ++y)
      for (u32 x = 0; x < kWidth; ++x)
        surface.pixel(x, y) = (x / 40 + y / 40) % 3 ? 0xFF00'0000 : 0xFFFF'FFFF;
    return surface;
  }
  // Returns the relative difference between the brightest and darkest pixel of an even picture.
  static float unevenness(Run& run) {
    run.driver.wait(run.driver.show({}, kGrey));
    return present_unevenness(run);
  }
  static float present_unevenness(const Run& run) {
    float lowest = 1, highest = 0;
    for (const soc::Light& light : run.machine.pipe.panel.light().pixels)
      for (const float each : light) {
        lowest = std::min(lowest, each);
        highest = std::max(highest, each);
      }
    return highest / lowest - 1;
  }
  // Returns the history of the panel's wear as the host would have stored it.
  static std::vector<u32> history_of(const soc::Image<soc::Light>& age) {
    std::vector<u32> history;
    for (u32 colour = 0; colour < 3; ++colour)
      for (const soc::Light& each : age.pixels) history.push_back(static_cast<u32>(each[colour] * 32));
    return history;
  }
  // Checks the reports to the host about the light that each colour has lost, for the whole panel and for its regions.
  static void expect_reports(Run& run, const std::vector<u32>& age) {
    host::BurnInHost& burn_in = run.driver.burn_in;
    run.driver.recalculate_burn_in_compensation();
    BimRecord wear{};
    TbimRecord parts{};
    EXPECT_EQ(burn_in.report(bic_protocol::kBim, wear), CallStatus());
    EXPECT_EQ(burn_in.report(bic_protocol::kTbim, parts), CallStatus());
    EXPECT_EQ(parts.region_count, 15u);
    for (u32 colour = 0; colour < 3; ++colour) {
      const u32 most = *std::max_element(&age[colour * kSamples], &age[colour * kSamples] + kSamples);
      const double lost = 1 - std::exp(-std::pow(most / 32.0 / soc::Oled::kLifetime[colour], 0.6));
      EXPECT_NEAR(wear.statistics.highest[colour], lost * 10'000, 1);
      EXPECT_GT(parts.losses[colour][7].highest, 0);
    }
    BicExposure::SbimRecord own_sum{};  // wear since the host last read this record, which was an hour ago
    EXPECT_EQ(burn_in.report(bic_protocol::kSbim, own_sum), CallStatus());
    EXPECT_GT(own_sum.highest[0], 0u);
    EXPECT_NEAR(static_cast<double>(own_sum.duration) / 1e6, 3600, 130);
    EXPECT_EQ(burn_in.report(bic_protocol::kSbim, own_sum), CallStatus());
    EXPECT_EQ(own_sum.highest[0], 0u);
    bic_protocol::StatusReport status{};
    EXPECT_EQ(burn_in.report(bic_protocol::kStatus, status), CallStatus());
    EXPECT_TRUE(status.is_accessible && status.is_initialised);
    bic_protocol::ConfigurationReport configuration{};
    EXPECT_EQ(burn_in.report(bic_protocol::kConfiguration, configuration), CallStatus());
    EXPECT_EQ(burn_in.read_history(configuration.history_scale[0]).words.size(),
              configuration.history_word_count);
  }
  // A history that the host stores begins with a seal of 8 words.
  static bool is_at_host() { return std::string_view(GetParam()).empty(); }
  static u32 first_sample() { return is_at_host() ? 8 : 0; }
};

TEST_P(PanelAgeing, IsCompensatedAfterTheHistoryWasLoaded) {
  Run run;
  run.driver.wait(run.driver.show({}, 1));
  auto& age = run.machine.pipe.panel.age;
  for (u32 i = 0; i < kSamples; ++i)
    for (u32 colour = 0; colour < 3; ++colour)
      age.pixels[i][colour] = static_cast<float>(i % kWidth / 40 * (colour + 1)) * 1e6f;
  const std::vector<u32> history = history_of(age);
  EXPECT_GT(unevenness(run), 0.2f);
  run.driver.start_burn_in_tracking(is_at_host() ? host::PanelHistoryStore::seal(history) : history);
  EXPECT_GT(unevenness(run), 0.2f);
  run.driver.recalculate_burn_in_compensation();
  run.machine.session.run_for(soc::kSecond);  // loading the history triggers a frame
  EXPECT_LT(unevenness(run), 0.002f);

  const auto grey = [&] { return filled(run.driver, kWidth, kHeight, kGrey); };
  for (u32 i = 0; i < 2; ++i) run.driver.wait(run.driver.show({{grey()}}));
  run.driver.wait(run.driver.show({{grey()}}, 0, {50, 61, 120, 73}));  // only this rectangle has changed
  EXPECT_LT(run.machine.pipe.updated_pixels, kSamples);
  EXPECT_LT(present_unevenness(run), 0.002f);

  // If the firmware stores the history itself, the boot loader provides the last compensation after a restart. With it,
  // the firmware compensates the panel's wear from late_init_tarmac on, before it has loaded the history.
  if (is_at_host()) return;
  const auto compensation = run.driver.burn_in.read_compensation().words;
  Run next(false, compensation);
  next.machine.pipe.panel.age = age;
  next.driver.wait(next.driver.show({}, 1));
  EXPECT_GT(unevenness(next), 0.2f);
  EXPECT_TRUE(next.driver.link.call(host_calls::late_init_tarmac));
  next.machine.session.run_for(soc::kSecond);
  EXPECT_LT(unevenness(next), 0.002f);
  constexpr u64 kTableAddress = 0x90170;
  const u64 table = next.machine.pipe.get(kTableAddress) - next.tables.address;
  EXPECT_LT(table, next.tables.bytes.size());
}

TEST_P(PanelAgeing, IsRecordedByTheFirmware) {
  std::vector<u32> history;
  {
    Run run(true);
    run.driver.start_burn_in_tracking();
    EXPECT_TRUE(run.machine.pipe.controller.is_in_normal_mode());
    EXPECT_EQ(run.driver.link.call(host_calls::set_boolean, kOwnSum, true), CallStatus());
    const host::Surface picture = face(run.driver);
    show_an_hour(run, picture);
    history = run.driver.burn_in.read_history().words;
    const std::vector<u32> age = history_of(run.machine.pipe.panel.age);
    // After the samples follow the record of the panel's supply voltage, and the panel's operating time.
    ASSERT_EQ(history.size(), first_sample() + age.size() + 4 + 2);
    for (u32 i = 0; i < age.size(); i += 997)
      EXPECT_NEAR(history[first_sample() + i], age[i], 0.03 * age[i] + 200) << i;
    EXPECT_NEAR(history[history.size() - 2], 3600, 60);
    expect_reports(run, age);
  }
  Run next;  // the same panel after a restart
  next.driver.start_burn_in_tracking(history);
  EXPECT_EQ(next.driver.burn_in.read_history().words, history);
}

TEST_P(PanelAgeing, IsRecordedIfTheNextFrameStartsAtOnce) {
  constexpr u64 kPeriod = soc::DisplayPipe::kFramePeriod;
  Run run;
  // At the highest brightness, white causes a whole number of steps of the hardware's counters.
  run.driver.link.call(host_calls::set_fixed_point, kBrightness, 1000 << 16);
  run.machine.pipe.panel.nits = 1000;
  run.driver.start_burn_in_tracking();
  run.machine.chip.delay_interrupts([] { return 50 * soc::kMicrosecond; });
  const auto show_just_before_a_frame = [&](u32 colour) {
    run.machine.session.run_for(2 * kPeriod - run.machine.chip.now() % kPeriod - 200 * soc::kMicrosecond);
    run.driver.wait(run.driver.show({}, colour));
  };
  show_just_before_a_frame(0xFF'FFFF);
  run.machine.session.run_for(3600 * soc::kSecond);
  show_just_before_a_frame(0);
  run.machine.session.run_for(soc::kSecond);
  const auto history = run.driver.burn_in.read_history().words;
  const std::vector<u32> age = history_of(run.machine.pipe.panel.age);
  for (u32 i = 0; i < age.size(); i += 997)
    EXPECT_NEAR(history[first_sample() + i], age[i], 0.03 * age[i]) << i;
}

// At night, the host sleeps and the panel rarely changes its picture. By day, the wearer looks at it briefly.
TEST_P(PanelAgeing, IsRecordedWhileTheHostSleepsAndDuringBriefDisplayUse) {
  constexpr u32 kAlwaysOn = static_cast<u32>(GXV::RuntimeProperty::enableAOT), kPictureCount = 8, kLooks = 12;
  constexpr u64 kHalfHour = 1800;
  Run run(true);
  run.driver.start_burn_in_tracking();
  soc::Oled& panel = run.machine.pipe.panel;
  const host::Surface faces[] = {face(run.driver), filled(run.driver, kWidth, kHeight, kGrey)};
  std::vector<u32> counted(first_sample() + 3 * kSamples), lived(3 * kSamples);
  const auto expect_counted = [&](double tolerance) {
    panel.age_until(run.machine.chip.now());
    const auto history = run.driver.burn_in.read_history().words;
    const std::vector<u32> age = history_of(panel.age);
    for (u32 i = 0; i < age.size(); i += 997) {
      const u32 place = first_sample() + i, expected = age[i] - lived[i];
      EXPECT_NEAR(history[place] - counted[place], expected, tolerance * expected + 2) << i;
    }
    counted = history;
    lived = age;
  };
  const auto set_host_power_state = [&](u32 state) {
    host::ManagementProtocol& management = run.machine.session.management;
    management.set_host_power_state(state);
    EXPECT_TRUE(run.machine.session.run_until([&] { return management.host_power_state() == state; }));
  };

  run.driver.link.call(host_calls::set_boolean, kAlwaysOn, true);
  for (u32 i = 0; i < kPictureCount; ++i) {
    run.driver.due = run.machine.chip.ticks() + (i * kHalfHour + 1) * 24'000'000;
    run.driver.show({{faces[i % 2]}});
  }
  run.driver.due = 0;
  run.driver.link.call(host_calls::quiesce, false);
  set_host_power_state(KSQ_POWER_SLEEP);
  run.machine.session.run_for(kPictureCount * kHalfHour * soc::kSecond);
  set_host_power_state(KSQ_POWER_ON);
  run.driver.link.call(host_calls::set_boolean, kAlwaysOn, false);
  run.driver.wait(run.driver.show({}));
  run.machine.session.run_for(soc::kSecond);
  // The tolerance is larger, because a grey picture only causes a wear of a few steps of the hardware's counters.
  expect_counted(0.08);

  const auto switch_panel_off = [&] {
    enum : u8 { kDisplayOff = 0x28 };
    run.driver.switch_power(false);
    const auto& packets = run.machine.panel.packets;
    const auto off = std::find_if(packets.rbegin(), packets.rend(),
                                  [](const auto& packet) { return packet.bytes[0] == kDisplayOff; });
    panel.show(soc::Image<soc::Light>(kWidth, kHeight), off->time);
  };
  for (u32 i = 0; i < kLooks; ++i) {
    switch_panel_off();
    run.machine.session.run_for(60 * soc::kSecond);
    run.driver.switch_power(true);
    run.driver.wait(run.driver.show({{faces[0]}}));
    run.machine.session.run_for((i % 2 ? 900 : 1900) * soc::kMillisecond);
  }
  run.driver.wait(run.driver.show({}));
  run.machine.session.run_for(soc::kSecond);
  expect_counted(0.025);  // the hardware counts white at this brightness as 28 instead of 28.6
}

TEST_P(PanelAgeing, ContinuesFromTheHistoryWhenTheDriverRestarts) {
  Run run;
  run.driver.start_burn_in_tracking();
  const host::Surface picture = face(run.driver);
  show_an_hour(run, picture);
  const auto history = run.driver.burn_in.read_history().words;
  run.driver.restart_display();
  run.driver.panel_history.samples.clear();
  run.driver.start_burn_in_tracking(history);
  show_an_hour(run, picture);
  const auto later = run.driver.burn_in.read_history().words;
  const std::vector<u32> age = history_of(run.machine.pipe.panel.age);
  for (u32 i = 0; i < age.size(); i += 997)
    EXPECT_NEAR(later[first_sample() + i], age[i], 0.03 * age[i] + 200) << i;
  EXPECT_NEAR(later[later.size() - 2], 7200, 60);  // the panel's operating time in seconds
}

TEST_P(PanelAgeing, IgnoresADamagedHistory) {
  Run run;
  auto history = host::PanelHistoryStore::seal(std::vector<u32>(3 * kSamples, 5'000'000));
  history[1000] ^= 1;
  // A history that the host stores has a checksum, which no longer matches. A history that the firmware stores has
  // none, so the test makes it too short instead.
  if (!is_at_host()) history.erase(history.begin());
  try {
    run.driver.start_burn_in_tracking(history);
  } catch (const std::runtime_error&) {  // the driver may report the damaged history immediately
    run.driver.start_burn_in_tracking();
  }
  const auto words = run.driver.burn_in.read_history().words;
  EXPECT_TRUE(
      std::all_of(words.begin() + first_sample(), words.end() - 2, [](u32 word) { return word == 0; }));
}

TEST(PanelAgeing, IsCompensatedIfTheDriverStartsWhileTheDisplayIsOff) {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.connect();
  driver.switch_power(false);
  EXPECT_TRUE(driver.link.call(host_calls::late_init_tarmac));
  driver.switch_power(true);
  driver.link.call(host_calls::forward_query, 1, 0);
  EXPECT_EQ(driver.burn_in.send_history({}), CallStatus());
  EXPECT_TRUE(driver.burn_in.wait_until_idle());
}

TEST(PanelAgeing, IsFasterAtHighTemperatures) {
  // Register with the factor for the wear of red at the lowest temperature, in units of 1/32.
  constexpr u64 kWear = 0x92510;
  host::DisplayMachine machine;
  machine.session.boot();
  machine.driver.connect();
  machine.driver.start_burn_in_tracking();
  machine.driver.wait(machine.driver.show({}, 1));
  EXPECT_EQ(machine.pipe.get(kWear), 32u);
  TempCompRecord warm{};
  warm.version = 1;
  warm.parts = 2;
  for (auto& each : warm.plain.temperatures) each = 50 << 16;
  EXPECT_EQ(machine.driver.set_record(0, warm), CallStatus());
  machine.session.run_for(soc::kSecond);  // changing the temperature triggers a frame
  EXPECT_NEAR(static_cast<double>(machine.pipe.get(kWear)), 32 / std::pow(0.6, 2), 1);
}

// The host sets a limit, for example at night, and still requests a higher brightness.
TEST(PanelAgeing, IsSlowerIfTheBrightnessIsLimited) {
  constexpr u32 kLimit = static_cast<u32>(GXV::RuntimeProperty::blNitsCap);
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.connect();
  driver.start_burn_in_tracking();
  driver.link.call(host_calls::set_fixed_point, kBrightness, 500 << 16);
  driver.link.call(host_calls::set_uint32, kLimit, 100 << 16);
  driver.wait(driver.show({}, 0xFFFFFF));
  machine.session.run_for(3600 * soc::kSecond);
  driver.wait(driver.show({}));
  machine.session.run_for(soc::kSecond);
  EXPECT_NEAR(driver.burn_in.read_history().words[8], 32 * 3600 * std::pow(0.1, 1.5), 60);
}

// The host can stop the panel's link, or switch only the panel off, while the display counts as on.
TEST(PanelAgeing, IsNotRecordedWhileTheHostKeepsThePanelDark) {
  constexpr u32 kPhase = 20;  // seconds
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.connect();
  driver.start_burn_in_tracking();
  driver.link.call(host_calls::set_fixed_point, kBrightness, 1000 << 16);
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  driver.wait(driver.show({{filled(driver, kWidth, kHeight, 0xFFFF'FFFF)}}));
  u32 lit_phases = 0;
  const auto wait = [&] {
    machine.session.run_for(kPhase * soc::kSecond);
    lit_phases += machine.panel.brightness() != 0;
  };
  wait();
  EXPECT_EQ(panel.stop(), IoStatus::ok);
  wait();
  EXPECT_EQ(panel.start(), IoStatus::ok);
  wait();
  EXPECT_EQ(panel.set_power(false), IoStatus::ok);
  wait();
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  wait();
  // In always-on mode, the panel refreshes itself until the host stops its link.
  const auto set_always_on = [&](bool on) {
    driver.link.call(host_calls::set_boolean, static_cast<u32>(GXV::RuntimeProperty::enableAOT), on);
    driver.enable(!on);
  };
  set_always_on(true);
  wait();
  EXPECT_EQ(panel.stop(), IoStatus::ok);
  wait();
  set_always_on(false);
  driver.wait(driver.show({}));
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(lit_phases, 4u);
  EXPECT_NEAR(driver.burn_in.read_history().words[8], 32 * lit_phases * kPhase, 64);
}

INSTANTIATE_TEST_SUITE_P(Everywhere, PanelAgeing, testing::Values("", "bics_mode=1"),
                         [](const auto& mode) { return *mode.param ? "OnDevice" : "AtTheHost"; });
}  // namespace
