// needs: images/dispfw
// Everything that the host changes must finally reach the panel, even if the frames that should have applied it are
// lost.
#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <random>

#include "display/blocks/dimming/record.h"
#include "display/blocks/statistics/light_record.h"
#include "display/compensation/records.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/subpixel_data.h"
#include "host/text.h"

namespace {
using GXV::RuntimeProperty;
using enum GXV::RuntimeProperty;

struct PictureChanges : testing::TestWithParam<bool> {
  PictureChanges() {
    machine.session.boot();
    driver.registry.set_frame_timing();
    driver.connect();
    machine.session.run_until([&] { return machine.panel.is_on(); });
  }
  CallStatus set(RuntimeProperty id, u32 value) {
    return driver.link.call(host_calls::setProp, static_cast<u32>(id), value);
  }
  // Waits until all changes have reached the panel, even if two consecutive frames are lost.
  void settle() { machine.session.run_for(4 * soc::kSecond); }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

// A host that draws only the difference to the previous picture, and uses several buffers in turn.
class Painter {
 public:
  Painter(host::DisplayDriver& driver, u32 seed) : driver_(driver), random_(seed) {
    for (u32 i = 0; i < kBuffers; ++i) buffers_.push_back(driver.allocate(kSide, kSide));
  }
  u32 pick(u32 count) { return static_cast<u32>(random_()) % count; }

  void draw() {
    const host::Surface& before = buffers_[last_ % kBuffers];
    const host::Surface& next = buffers_[++last_ % kBuffers];
    std::ranges::copy(before.memory.bytes, next.memory.bytes.begin());
    const u32 x = pick(kSide), y = pick(kSide), colour = 0xFF00'0000 | pick(1 << 24);
    const Rectangle changed{static_cast<s32>(x), static_cast<s32>(y), 1 + pick(kSide - x),
                            1 + pick(kSide - y)};
    for (u32 row = 0; row < changed.height; ++row)
      for (u32 column = 0; column < changed.width; ++column) next.pixel(x + column, y + row) = colour;
    if (pick(6) == 0) place_ = {static_cast<s32>(pick(90)), static_cast<s32>(pick(180)), kSide, kSide};
    const bool is_ready = pick(5) != 0;
    const GXVSwap swap{.presentation_time = pick(4) ? 0 : driver_.session.chip.core.ticks() + pick(1'000'000),
                       .swap_id = driver_.start_swap(),
                       .active_region = changed,
                       .has_active_region = 1,
                       .is_immediate = pick(3) == 0};
    pictures_[swap.swap_id] = {next, {}, place_};
    EXPECT_EQ(driver_.submit(swap, {{.surface = next, .destination = place_, .is_ready = is_ready}}),
              CallStatus());
    if (!is_ready) unready_.push_back(swap.swap_id);
  }
  void draw_nothing() { driver_.show({}); }
  void cancel() {  // cancels one of the swaps that were submitted last
    if (pictures_.empty()) return;
    const u32 swap = pictures_.rbegin()->first - pick(3);
    driver_.link.call(host_calls::cancel_swap, swap);
  }
  void finish() {
    for (const u32 swap : std::exchange(unready_, {})) driver_.link.call(host_calls::swap_signal, swap, 0);
  }
  // Draws the picture again that the panel shows according to the firmware's reports. The next changes are made to this
  // picture.
  void repeat() {
    u32 shown = 0;
    for (const auto& [swap, picture] : pictures_)
      if (const auto& end = driver_.completions.at(swap);
          end.is_shown && (!shown || end.time > driver_.completions.at(shown).time))
        shown = swap;
    const auto picture = pictures_.at(shown);
    std::ranges::copy(picture.surface.memory.bytes, buffers_[last_ % kBuffers].memory.bytes.begin());
    pictures_ = {{driver_.show({picture}), picture}};
  }

 private:
  static constexpr u32 kSide = 300, kBuffers = 12;

  host::DisplayDriver& driver_;
  std::mt19937 random_;
  std::vector<host::Surface> buffers_;
  u32 last_ = 0;
  Rectangle place_{10, 20, kSide, kSide};
  std::map<u32, host::DisplayDriver::Layer> pictures_;  // the picture of each swap, by swap ID
  std::vector<u32> unready_;
};

constexpr struct {
  RuntimeProperty id;
  u32 values[2];
} kSettings[] = {{enablePCC, {0, 1}},
                 {enableDarkEnhancer, {0, 1}},
                 {enableDither, {0, 1}},
                 {brightnessCorrection, {0x8000, 0x1'0000}},
                 {contrastEnhancerStrength, {0x4000, 0x1'0000}},
                 {blendOutCSCMethod, {0, 1}}};

TEST_P(PictureChanges, LeaveNoPixelsOfOldPictures) {
  constexpr u32 kRounds = 25;
  EXPECT_EQ(set(enableNormalMode, GetParam()), CallStatus());
  Painter painter(driver, 1 + GetParam());
  painter.draw();
  for (u32 round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(round);
    for (u32 actions = 1 + painter.pick(8); actions; --actions) {
      if (GetParam() && painter.pick(6) == 0) machine.pipe.controller.drops_next_frame = true;
      switch (painter.pick(8)) {
        case 0: painter.draw_nothing(); break;
        case 1: painter.cancel(); break;
        case 2:
          driver.link.call(host_calls::set_dimming_factor, 1.0f / static_cast<float>(1 + painter.pick(3)));
          break;
        case 3:
        case 4: {
          const auto& [id, values] = kSettings[painter.pick(std::size(kSettings))];
          EXPECT_EQ(set(id, values[painter.pick(2)]), CallStatus());
          break;
        }
        default: painter.draw();
      }
      if (painter.pick(2))
        machine.session.run_for(painter.pick(2 * soc::DisplayPipe::kFramePeriod / soc::kMicrosecond) *
                                soc::kMicrosecond);
    }
    painter.finish();
    settle();
    machine.pipe.controller.drops_next_frame = false;
    const soc::Picture seen = machine.pipe.picture;
    painter.repeat();
    settle();
    ASSERT_TRUE(seen == machine.pipe.picture);
  }
}

// If the frame of a swap is lost, the firmware reports the swap as not shown. When a setting changes later, the
// firmware must apply only this setting, not the changes of the lost swap. Frames can only be lost in normal mode, in
// which the display's controller shows them.
TEST_P(PictureChanges, OfAFrameReportedAsLostAreNotAppliedLater) {
  constexpr u64 kEdges = 0x5'0084;
  EXPECT_EQ(set(enableNormalMode, GetParam()), CallStatus());
  const host::Surface surface = driver.allocate(200, 200);
  const auto show = [&](u16 edge) {
    const GXVSwap swap{.swap_id = driver.start_swap(), .edges = {edge, edge}};
    EXPECT_EQ(driver.submit(swap, {{.surface = surface, .destination = {5, 5, 200, 200}}}), CallStatus());
    return driver.wait(swap.swap_id).is_shown;
  };
  EXPECT_TRUE(show(3));
  const u64 edges = machine.pipe.get(kEdges);
  machine.pipe.controller.drops_next_frame = true;
  EXPECT_EQ(show(9), !GetParam());
  EXPECT_EQ(set(enableDither, 0), CallStatus());
  settle();
  EXPECT_EQ(machine.pipe.get(kEdges) == edges, GetParam());
}
INSTANTIATE_TEST_SUITE_P(, PictureChanges, testing::Bool(),
                         [](const auto& info) { return info.param ? "OfTheController" : "OfThePipe"; });

// The firmware writes a setting to the hardware only when the setting has changed. Here the hardware loses a setting or
// never receives it.
struct Disturbance {
  const char* name;
  void (*happen)(host::DisplayMachine& machine);
};
void PrintTo(const Disturbance& disturbance, std::ostream* to) { *to << disturbance.name; }

struct Settings : testing::TestWithParam<Disturbance> {
  Settings() {
    machine.session.image.patches().set('bArg', "gxv_vistub=1 bics_mode=1");
    machine.session.boot();
    driver.registry.set_frame_timing();
    driver.product["extended-panel-id"] = std::vector<u8>(SpucHeader::kIdSize, 'p');
    host::SubpixelData subpixels;
    subpixels.panel_id.fill('p');
    driver.provider["spuc-data"] = subpixels.pack();
    driver.connect();
    driver.start_burn_in_tracking();
    driver.recalculate_burn_in_compensation();
    machine.session.run_for(soc::kSecond);
  }
  u32 pick(u32 count) { return static_cast<u32>(random()) % count; }

  // A function that gives a setting its first or second value. Each round of the test ends with the second value.
  using Setting = std::function<CallStatus(u32 which)>;
  Setting property(RuntimeProperty id, u32 first, u32 second) {
    return [=, this](u32 which) {
      return driver.link.call(host_calls::setProp, static_cast<u32>(id), which ? second : first);
    };
  }
  Setting matrix(u32 stage) {
    return [=, this](u32 which) {
      constexpr s64 kOne = s64{1} << 32;
      const s64 red = kOne * (which ? 3 : 7) / 8;
      const auto bytes =
          std::bit_cast<CoefficientBytes>(MatrixCoefficients{red, 0, 0, 0, kOne, 0, 0, 0, kOne});
      return driver.link.call(host_calls::set_coefficients, stage, &bytes);
    };
  }
  CallStatus set_temperatures(u32 which) {
    TempCompRecord record{.version = 1, .parts = kHasTable | kHasTemperatures};
    record.plain.count = 2;
    for (const u32 i : {0, 1})
      record.plain.entries[i] = {static_cast<s32>(i) * 50 << 16,
                                 {0x1'0000, 0xC000 + 0x1000 * which, 0x1'0000}};
    for (s32& each : record.plain.temperatures) each = static_cast<s32>(20 + 10 * which) << 16;
    return driver.set_record(0, record);
  }
  // Sets the temperatures of the panel's regions, and the correction of brightness for each temperature.
  CallStatus set_parts_temperatures(u32 which) {
    constexpr u32 kByParts = 1;
    const auto record = std::make_unique<TempComp2DRecord>();
    *record = {
        .version = 1, .parts = kHasTable | kHasTemperatures | kHasAxes, .range = {0, 60 << 16}, .count = 2};
    for (const u32 i : {0, 1})
      record->entries[i] = {static_cast<s32>(i) * 60 << 16, {0x1'0000, 0x1'0000, 0xC000 + 0x1000 * which}};
    for (u32 i = 0; i < TempComp2DRecord::kCellBoundaryCount; ++i)
      record->columns[i] = record->rows[i] = 30 * (i + 1);
    for (auto& row : record->temperatures)
      for (s32& each : row) each = static_cast<s32>(20 + which + (&each - row)) << 16;
    return driver.set_record(kByParts, *record);
  }
  CallStatus set_uniformity(u32 which) {
    constexpr u32 kUniformity = 19;
    const auto record = std::make_unique<UniformityRecord>();
    *record = {.version = 1, .is_enabled = 1, .values = {0, 1000 + which}};
    for (u32 i = 0; i < UniformityRecord::kCellBoundaryCount; ++i)
      record->columns[i] = record->rows[i] = 30 * (i + 1);
    for (auto& plane : record->grid)
      for (auto& row : plane)
        for (u32& each : row) each = (1 << 28) - (which << 24);
    return driver.set_record(kUniformity, *record);
  }
  Setting compensation(u32 index) {
    return
        [=, this](u32 which) { return driver.link.call(host_calls::set_compensation_enable, index, which); };
  }
  CallStatus set_windows(u32 which) {
    constexpr u32 kWindows = 24;
    const auto record = std::make_unique<GXVALSSConfig>();
    *record = {.version = 1, .window_count = 1, .channel_count = 4};
    record->windows[0] = {10 + which, 20, 30, 40, 1};
    return driver.set_record(kWindows, *record);
  }
  CallStatus set_compensation(u32 which) {
    constexpr u32 kCompensation = 20;
    const auto record = std::make_unique<PCCConfigRecord>();
    EXPECT_EQ(driver.get_record(kCompensation, *record), CallStatus());
    record->weights[0] = static_cast<u16>(5 + which);
    return driver.set_record(kCompensation, *record);
  }
  const Setting settings[36]{property(brightnessCorrectionB, 0x8000, 0xE000),
                             property(temperatureCompensationEnable, 0, 1),
                             property(enable2DTemperatureCorrection, 0, 1),
                             property(brightnessCompensationEnable, 0, 1),
                             property(uniformity2D, 0, 1),
                             property(blNitsCap, 100 << 16, 400 << 16),
                             property(enablePCCCabal, 0, 1),
                             property(enablePCCTrevane, 0, 1),
                             property(ambientBrightness, 1 << 16, 100 << 16),
                             property(contrastEnhancerCorrectionFactor, 0x8000, 0xC000),
                             property(pccLumaGammaFactor, 0x8000, 0xC000),
                             matrix(8),
                             compensation(0),
                             compensation(5),
                             [this](u32 which) { return set_parts_temperatures(which); },
                             [this](u32 which) { return set_uniformity(which); },
                             property(blendOutCSCMethod, 0, 1),
                             property(cmDegammaMethod, 0, 1),
                             property(brightnessCorrection, 0x8000, 0xC000),
                             property(brightnessLevel, 100 << 16, 500 << 16),
                             property(contrastEnhancerStrength, 0x4000, 0x8000),
                             property(enableDarkEnhancer, 0, 1),
                             property(enablePCC, 0, 1),
                             property(enableDither, 0, 1),
                             property(enableAmbientLightSensorStatistics, 0, 1),
                             property(enableABG, 1, 0),
                             property(enableBIC, 0, 1),
                             property(enableSPUC, 0, 1),
                             property(qosDebug, 0, 3),
                             property(statsTapPoint, 1, 0),
                             matrix(9),
                             matrix(10),
                             [this](u32 which) { return set_temperatures(which); },
                             [this](u32 which) { return set_windows(which); },
                             [this](u32 which) { return set_compensation(which); },
                             [this](u32 which) {
                               return driver.link.call(host_calls::set_component_order, which, 1, 2),
                                      CallStatus();
                             }};

  void set_all(u32 which) {
    for (const Setting& set : settings) EXPECT_EQ(set(which), CallStatus()) << &set - settings;
    machine.session.run_for(2 * soc::kSecond);
  }
  u32 show(u32 width, u32 colour) {
    return driver.show({{.surface = surface, .destination = {5, 5, width, 100}}}, colour);
  }

  // Returns the content of the registers by offset, except for frame counters and the brightness of the previous
  // picture.
  std::map<u32, u32> registers() const {
    constexpr u32 kFirst = 0x4'5880, kEnd = 0xC'0000;
    constexpr u32 kOthers[] = {0x4'602C, 0x4'6030, 0x9'0824, 0x9'44D8};
    std::map<u32, u32> words;
    for (u32 offset = kFirst; offset < kEnd; offset += 4)
      if (!std::ranges::count(kOthers, offset)) words[offset] = static_cast<u32>(machine.pipe.get(offset));
    return words;
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  host::Surface surface = driver.allocate(200, 200);
  std::mt19937 random{1};
};

TEST_P(Settings, ReachTheHardwareDespiteFaults) {
  constexpr u32 kRounds = 4, kChanges = 12;
  EXPECT_EQ(property(enableNormalMode, 0, 1)(1), CallStatus());
  GetParam().happen(machine);
  for (const u32 which : {0, 1, 0, 1}) set_all(which);
  EXPECT_TRUE(driver.wait(show(300, 1)).is_shown);
  const std::map<u32, u32> expected = registers();
  for (u32 round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(round);
    for (u32 i = 0; i < kChanges; ++i) {
      if (pick(3) == 0) GetParam().happen(machine);
      if (pick(3) == 0) show(200 + 50 * pick(3), pick(2));
      EXPECT_EQ(settings[pick(std::size(settings))](pick(2)), CallStatus());
      machine.session.run_for(pick(400) * soc::kMillisecond);
    }
    GetParam().happen(machine);
    set_all(1);
    EXPECT_TRUE(driver.wait(show(300, 1)).is_shown);
    std::string differences;
    for (const auto& [offset, word] : registers())
      if (const u32 other = expected.at(offset); word != other && differences.size() < 2000)
        differences += host::print("%x: %x and not %x\n", offset, word, other);
    EXPECT_EQ(differences, "");
  }
}
constexpr Disturbance kDisturbances[] = {
    {"WhenFramesAreLost", [](auto& machine) { machine.pipe.controller.drops_next_frame = true; }},
    {"WhenTheDisplayGoesOff",
     [](auto& machine) {
       for (const bool on : {false, true}) machine.driver.switch_power(on);
     }},
    {"WhenTheRunModeChanges",
     [](auto& machine) {
       for (const bool is_normal : {false, true})
         machine.driver.link.call(host_calls::setProp, static_cast<u32>(enableNormalMode), is_normal);
     }},
    {"WhenTheHostRestarts", [](auto& machine) { machine.driver.restart_display(); }}};
INSTANTIATE_TEST_SUITE_P(, Settings, testing::ValuesIn(kDisturbances),
                         [](const auto& info) { return std::string(info.param.name); });
}  // namespace
