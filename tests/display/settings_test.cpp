// needs: images/dispfw
// The host may change the settings of the panel in any order and in any state of the display. Afterwards, the panel
// must look as if the host had sent only the last value of each setting.
//
//   build/tests/tests.display.settings --gtest_shuffle --gtest_random_seed=1 --gtest_repeat=100
//
// tries a hundred other orders.
#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <random>

#include "display/blocks/colour/prc_records.h"
#include "display/compensation/records.h"
#include "display/registry/runtime_properties.h"
#include "host/display/panel_driver.h"
#include "host/text.h"
#include "soc/core/hex.h"
#include "tests/display/surfaces.h"

namespace {
using enum GXV::RuntimeProperty;

struct Step {
  const char* name;
  std::function<void(bool is_last)> run;  // sends the last value of a setting, or an older one
};

class Watch : public host::DisplayMachine {
 public:
  struct Appearance {
    soc::Picture picture;
    u32 brightness, supply_voltage;
    std::map<u64, u64> registers;
  };

  explicit Watch(u32 seed) : random_(seed) {
    boot();
    session.run_until([this] { return panel.is_on(); });
    driver.registry.set_frame_timing();
    driver.connect();
    sessions(34).connect();
    panel_driver_.emplace(*this);
    // Some registers are only written after the pipe was off.
    for (const bool on : {false, true}) driver.switch_power(on);
  }

  void send_settings_in_usual_order() {
    for (const Step& setting : settings_) setting.run(true);
    send_temporary_settings();
  }

  // Sends some settings in random order, each with an older value before the last one. In between, the display shows
  // pictures and changes its state. Returns the names of all steps; an exclamation mark follows the last value of a
  // setting.
  std::string send_settings_in_random_order() {
    std::vector<std::pair<const Step*, bool>> steps;
    for (const Step& setting : settings_)
      if (pick(2)) steps.push_back({&setting, true});
    std::ranges::shuffle(steps, random_);
    const auto insert = [&](const Step& step, auto end) {
      steps.insert(steps.begin() + pick(end - steps.begin() + 1), {&step, false});
    };
    for (const auto& [setting, is_last] : std::vector(steps))
      insert(*setting, std::ranges::find(steps, std::pair(setting, true)));
    for (u32 i = 1 + pick(8); i; --i) insert(events_[pick(events_.size())], steps.end());
    std::string names;
    was_off_ = false;
    for (const auto& [step, is_last] : steps) {
      names += host::print(" %s%s", step->name, is_last ? "!" : "");
      step->run(is_last);
      session.run_for(pick(pick(3) ? 40 : 400) * soc::kMillisecond);
    }
    set(enableAOT, false);
    ignore(panel_driver_->set_power(true));
    driver.enable(true);
    driver.switch_power(true);
    if (was_off_) send_temporary_settings();
    return names;
  }

  Appearance appearance() {
    for (u32 i = 0; i < 3; ++i) {
      EXPECT_TRUE(driver.wait(show()).is_shown);
      session.run_for(soc::kSecond / 10);
    }
    EXPECT_EQ(panel.protocol_errors, std::vector<std::string>());
    // The numbers of the frames, and the brightness of the previous picture
    constexpr u64 kOthers[] = {0x4'602C, 0x4'6030, 0x9'0824, 0x9'44D8};
    std::map<u64, u64> registers;
    for (u64 offset = 0x4'5880; offset < 0xC'0000; offset += 4)
      if (!std::ranges::count(kOthers, offset)) registers[offset] = pipe.get(offset);
    return {pipe.picture, panel.brightness(), panel.supply_voltage(), registers};
  }

 private:
  u32 pick(std::size_t count) { return static_cast<u32>(random_() % count); }
  // The host specifies that only a part of the picture has changed.
  u32 show() { return driver.show({{photo_}}, 0x12'3456, {9, 9, 20, 20}); }

  void set(GXV::RuntimeProperty id, u32 value) {
    EXPECT_EQ(driver.link.call(host_calls::setProp, static_cast<u32>(id), value), CallStatus());
  }
  void set_blue(u32 matrix, s64 eighths) {
    constexpr s64 kOne = s64{1} << 32;
    const auto bytes =
        std::bit_cast<CoefficientBytes>(MatrixCoefficients{kOne, 0, 0, 0, kOne, 0, 0, 0, kOne * eighths / 8});
    EXPECT_EQ(driver.link.call(host_calls::set_coefficients, matrix, &bytes), CallStatus());
  }
  void calibrate(u32 version) {  // only version 1 is valid
    const u32 words[] = {version, 0x8000, 0, 0, 0, 0x1'0000, 0, 0, 0, 0x1'0000};
    EXPECT_EQ(
        sessions(34)["pyxexpert-service"].set("primary-calibration-matrix", std::as_bytes(std::span(words))),
        IoStatus::ok);
  }
  void set_temperature(s32 degrees) {
    TempCompRecord record{.version = 1, .parts = kHasTable | kHasTemperatures};
    record.plain.count = 2;
    record.plain.entries[0] = {0, {0x1'0000, 0xC000, 0x1'0000}};
    record.plain.entries[1] = {50 << 16, {0x1'0000, 0x1'0000, 0x1'0000}};
    std::ranges::fill(record.plain.temperatures, degrees << 16);
    EXPECT_EQ(driver.set_record(0, record), CallStatus());
  }
  void enable_encoder(bool on) {  // not possible in normal mode
    const bool is_normal = driver.link.call(host_calls::get_boolean, static_cast<u32>(enableNormalMode));
    set(enableNormalMode, false);
    const PrcSettings settings{.version = 2, .parts = PrcSettings::kMode, .mode = on};
    EXPECT_EQ(driver.set_record(3, settings), CallStatus());
    set(enableNormalMode, is_normal);
  }
  // These settings end when the display is switched off.
  void send_temporary_settings() {
    set(brightnessCorrection, 0xC000);
    driver.link.call(host_calls::set_dimming_factor, 0.5f);
  }

  void switch_off() {
    driver.switch_power(false);
    was_off_ = true;
  }
  void disable() {
    driver.enable(false);
    was_off_ = true;
  }
  // The host sleeps. In always-on mode, the panel shows another frame meanwhile.
  void sleep() {
    const auto reach = [this](u32 state) {
      session.management.set_host_power_state(state);
      EXPECT_TRUE(session.run_until([&] { return session.management.host_power_state() == state; }));
    };
    set(enableAOT, true);
    driver.due = chip.ticks() + 24'000'000 / 4;
    show();
    driver.due = 0;
    driver.link.call(host_calls::quiesce, false);
    reach(KSQ_POWER_SLEEP);
    session.run_for(soc::kSecond / 2);
    reach(KSQ_POWER_ON);
  }
  void reset_pipe() {
    constexpr u32 kPipe = 20, kNeedsReset = 16;
    if (pipe.controller.is_in_normal_mode()) pipe.controller.send_event(kPipe, kNeedsReset);
  }

  const std::vector<Step> settings_{
      {"brightness", [this](bool is_last) { set(brightnessLevel, (is_last ? 300 : 100) << 16); }},
      {"limit", [this](bool is_last) { set(blNitsCap, (is_last ? 400 : 50) << 16); }},
      {"white", [this](bool is_last) { set_blue(9, is_last ? 7 : 3); }},
      {"colours", [this](bool is_last) { set_blue(10, is_last ? 6 : 3); }},
      {"calibration", [this](bool is_last) { calibrate(is_last ? 2 : 1); }},
      {"temperature", [this](bool is_last) { set_temperature(is_last ? 25 : 5); }},
      {"encoder", [this](bool is_last) { enable_encoder(is_last); }},
      {"voltage", [this](bool is_last) { set(vshHistVal, is_last ? 90 : 70); }},
      {"dither", [this](bool is_last) { set(enableDither, is_last); }},
      {"mode", [this](bool is_last) { set(enableNormalMode, is_last); }}};
  const std::vector<Step> events_{{"show", [this](bool) { show(); }},
                                  {"off", [this](bool) { switch_off(); }},
                                  {"on", [this](bool) { driver.switch_power(true); }},
                                  {"disable", [this](bool) { disable(); }},
                                  {"enable", [this](bool) { driver.enable(true); }},
                                  {"sleep", [this](bool) { sleep(); }},
                                  {"panel off", [this](bool) { ignore(panel_driver_->set_power(false)); }},
                                  {"panel on", [this](bool) { ignore(panel_driver_->set_power(true)); }},
                                  {"reset", [this](bool) { reset_pipe(); }}};

  std::mt19937 random_;
  bool was_off_ = false;  // whether the display was switched off since the last appearance
  std::optional<host::PanelDriver> panel_driver_;
  const host::Surface photo_ = filled(driver, 200, 100, 0xC0'8040);
};

TEST(PanelSettings, DoNotDependOnTheirOrder) {
  constexpr u32 kOrders = 8;
  Watch watch(GTEST_FLAG_GET(shuffle) ? static_cast<u32>(testing::UnitTest::GetInstance()->random_seed())
                                      : 1);
  watch.send_settings_in_usual_order();
  const Watch::Appearance wanted = watch.appearance();
  for (u32 i = 0; i < kOrders && !testing::Test::HasFailure(); ++i) {
    SCOPED_TRACE(watch.send_settings_in_random_order());
    const Watch::Appearance found = watch.appearance();
    EXPECT_TRUE(found.picture == wanted.picture);
    EXPECT_EQ(found.brightness, wanted.brightness);
    EXPECT_EQ(found.supply_voltage, wanted.supply_voltage);
    for (const auto& [offset, value] : wanted.registers)
      EXPECT_EQ(found.registers.at(offset), value) << "register " << soc::hex(offset);
  }
}
}  // namespace
