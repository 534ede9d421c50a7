// needs: images/dispfw
// The brightness of the panel, and the corrections that keep its colours and brightness right.
#include <bit>

#include "display/blocks/dimming/record.h"
#include "display/compensation/records.h"
#include "display/pipeline/panel/dimming_records.h"
#include "display/protocol/registry_calls.h"
#include "tests/display/colours.h"
#include "tests/display/surfaces.h"

namespace {
using Id = GXV::RuntimeProperty;
constexpr u32 kOne = 0x1'0000;
// Identifiers of the compensations that the host can switch on and off.
enum Compensation : u32 { kTemperature = 1, kBacklight = 2 };

struct PanelLight : Colours {
  CallStatus set(Id id, u32 value) {
    return driver.link.call(host_calls::setProp, static_cast<u32>(id), value);
  }
  CallStatus set_parameter(u32 id, u64 value) {
    return driver.link.call(host_calls::set_parameters, id, {value}, 1);
  }
  u32 brightness() {
    machine.session.run_for(50 * soc::kMillisecond);
    return machine.panel.brightness();
  }
  // Sets the gains of the colours: 1 at 0 degrees, and `hot` at 50 degrees.
  void set_temperature_gains(const ColourGains& hot) {
    TempCompRecord record{.version = 1, .parts = kHasTable};
    record.plain.count = 2;
    record.plain.entries[0] = {0, {kOne, kOne, kOne}};
    record.plain.entries[1] = {50 << 16, hot};
    EXPECT_EQ(driver.set_record(0, record), CallStatus());
  }
  void set_device_temperature(s32 degrees) {
    driver.registry.numbers[{kPowerUnitServiceCode, "Temperature"}] = static_cast<u64>(100 * degrees);
  }
  static auto dimmed(double red, double green = 1, double blue = 1) {
    return [=](const Colour& signal, u32, u32) {
      const Colour light = each<decode>(signal);
      return each<encode>({light[0] * red, light[1] * green, light[2] * blue});
    };
  }
};

TEST_F(PanelLight, CombinesTemperatureCorrectionWithTheHostsDimming) {
  set_temperature_gains({kOne / 2, kOne, kOne * 3 / 4});
  constexpr u32 kOfThePanel = 0;  // parameter for the temperatures of the panel's four quarters
  constexpr u64 kDegrees = 25 << 16;
  EXPECT_EQ(driver.link.call(host_calls::set_parameters, kOfThePanel,
                             {kDegrees - 9, kDegrees + 9, kDegrees, kDegrees}, 4),
            CallStatus());
  EXPECT_LT(difference(dimmed(0.75, 1, 0.875)), kRounding);
  EXPECT_EQ(set(Id::brightnessCorrection, kOne / 4), CallStatus());
  EXPECT_LT(difference(dimmed(0.75 / 4, 0.25, 0.875 / 4)), kRounding);
  EXPECT_EQ(set(Id::brightnessCorrection, 2 * kOne), CallStatus());
  EXPECT_EQ(driver.link.call(host_calls::get_fixed_point, static_cast<u32>(Id::brightnessCorrection)), kOne);
  EXPECT_LT(difference(dimmed(0.75, 1, 0.875)), kRounding);
  EXPECT_EQ(driver.link.call(host_calls::set_compensation_enable, kTemperature, 0), CallStatus());
  EXPECT_LT(difference(unchanged), 0.01);
}

// If a correction makes the picture darker, the pixel compensation can make it brighter again.
TEST_F(PanelLight, PixelCompensationCanBrightenADarkenedPicture) {
  constexpr u32 kCompensation = 20, kUnityGain = PCCConfigRecord::kUnityGain;
  for (u32 i = 0; i < 3; ++i) EXPECT_LT(difference(unchanged), 0.01);
  const auto record = std::make_unique<PCCConfigRecord>();
  EXPECT_EQ(driver.get_record(kCompensation, *record), CallStatus());
  EXPECT_EQ(record->gain, kUnityGain);
  record->gain = 2 * kUnityGain;
  EXPECT_EQ(driver.set_record(kCompensation, *record), CallStatus());
  EXPECT_LT(difference(dimmed(2, 2, 2)), kRounding);
  driver.switch_power(false);
  driver.switch_power(true);
  for (u32 i = 0; i < 2; ++i) driver.wait(driver.show({{photo}}, 100 + i));
  EXPECT_LT(difference(dimmed(2, 2, 2)), kRounding);
  EXPECT_EQ(set(Id::brightnessCorrection, kOne / 2), CallStatus());
  EXPECT_LT(difference(unchanged), kRounding);
}

// Layers are dimmed to leave a range for content that is brighter than white. The host can request that the dimming
// ends in small steps. During these steps, the panel is brighter than usual, to compensate for the light that the
// dimmed layers lack. After the last step, the layers are no longer dimmed, and the panel's brightness is as usual.
TEST_F(PanelLight, LayersAreDimmedByTheHostsFactor) {
  constexpr u32 kRamp = 37, kHeadroom = 38, kNits = 100;
  const auto darkened = [](const Colour& signal, u32, u32) {
    return Colour{signal[0] / 2, signal[1] / 2, signal[2] / 2};
  };
  EXPECT_EQ(set(Id::brightnessLevel, kNits << 16), CallStatus());
  EXPECT_LT(difference(unchanged), 0.01);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  const u32 usual = brightness();
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  host::Surface srgb = filled(driver, kWidth, kHeight, 0xFF'FFFF);
  srgb.description.colour_space = 0;
  driver.wait(driver.show({{srgb}}));
  EXPECT_EQ(machine.pipe.picture.at(9, 9), 0xBC'BCBCu);  // half of the light, not of the signal
  EXPECT_LT(difference(darkened), 1);
  EXPECT_EQ(brightness(), usual);
  HeadroomRecord headroom;
  EXPECT_EQ(driver.get_record(kHeadroom, headroom), CallStatus());
  EXPECT_EQ(headroom.gain, 0x8000);
  EXPECT_EQ(headroom.layers[0].surface, photo.description.id);
  EXPECT_EQ(static_cast<u32>(headroom.layers[0].ratio), kOne);
  for (const bool on : {false, true}) driver.switch_power(on);
  EXPECT_LT(difference(unchanged), 0.01) << "the factor must not survive a power cycle";
  driver.link.call(host_calls::set_dimming_factor, 0.5f);

  constexpr u32 kSteps = 60;  // all steps together take almost a second
  EXPECT_EQ(driver.set_record(kRamp, DimmingRampRecord{.version = 1, .floor = 0x1'0000, .steps_up = kSteps}),
            CallStatus());
  driver.link.call(host_calls::set_dimming_factor, 0.0f);
  EXPECT_GT(brightness(), usual * 5 / 4);
  EXPECT_LT(difference(darkened), 40);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(brightness(), usual);
  EXPECT_LT(difference(unchanged), 0.01);

  // Without `enableHighGrayOD`, the pipe does not dim the layers, because the host does this itself. The pipe only
  // makes the blended picture brighter.
  EXPECT_EQ(set(Id::enableHighGrayOD, false), CallStatus());
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  EXPECT_LT(difference(dimmed(2, 2, 2)), kRounding);
}

TEST_F(PanelLight, PanelAndLayersChangeTheirBrightnessInTheSameFrame) {
  constexpr u32 kRamp = 37, kSteps = 4;
  const host::Surface white = driver.allocate(kWidth, kHeight);
  std::ranges::fill(std::span(&white.pixel(0, 0), kWidth * kHeight), ~0u);
  EXPECT_EQ(set(Id::brightnessLevel, 100 << 16), CallStatus());
  driver.wait(driver.show({{white}}));
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  driver.wait(driver.show({{white}}));
  brightness();
  EXPECT_EQ(driver.set_record(kRamp, DimmingRampRecord{.version = 1, .floor = 0x1'0000, .steps_up = kSteps}),
            CallStatus());
  soc::Time layers_change = 0, panel_changes = 0;
  u32 picture = machine.pipe.picture.at(9, 9), panel = machine.panel.brightness();
  driver.link.call(host_calls::set_dimming_factor, 0.0f);
  for (u32 i = 0; i < 250; ++i) {
    machine.session.run_for(soc::kMillisecond);
    const soc::Time now = machine.chip.core.now();
    if (std::exchange(picture, machine.pipe.picture.at(9, 9)) != picture && !layers_change)
      layers_change = now;
    if (std::exchange(panel, machine.panel.brightness()) != panel && !panel_changes) panel_changes = now;
  }
  ASSERT_TRUE(layers_change && panel_changes);
  EXPECT_LT(std::max(layers_change, panel_changes) - std::min(layers_change, panel_changes),
            soc::DisplayPipe::kFramePeriod);
}

// The parameter `kScale` reduces the layers' signal to one half, which leaves a range for highlights. Unlike
// `set_dimming_factor`, it does so even if `enableHighGrayOD` is off. But then the pipe also doubles the light of the
// blended picture. The picture still becomes darker, because half the signal means less than half the light.
TEST_F(PanelLight, NormalWhiteIsDimmedToLeaveRoomForHighlights) {
  constexpr u32 kScale = 6;
  const auto darkened = [](const Colour& signal, u32, u32) {
    return Colour{signal[0] / 2, signal[1] / 2, signal[2] / 2};
  };
  for (const bool by_steps : {true, false}) {
    EXPECT_EQ(set(Id::enableHighGrayOD, by_steps), CallStatus());
    EXPECT_EQ(set_parameter(kScale, kOne / 2), CallStatus());
    const auto brighter = [&](const Colour& signal, u32 x, u32 y) {
      return dimmed(2, 2, 2)(darkened(signal, x, y), x, y);
    };
    EXPECT_LT(by_steps ? difference(darkened) : difference(brighter), 1.5) << by_steps;
    EXPECT_EQ(set_parameter(kScale, 0), CallStatus());
    EXPECT_LT(difference(unchanged), 0.01);
  }
}

// A uniformity grid that is too large for the host's record is stored in separate memory of the host.
TEST_F(PanelLight, UniformityGridIsReadFromTheHostsMemory) {
  constexpr u32 kUniformity = 19, kCellsPerSide = 9, kColumn = 50;
  using Record = UniformityGridRecord;
  const host::Buffer grid = machine.session.memory.allocate(3 * kCellsPerSide * kCellsPerSide * sizeof(u32));
  const auto record = std::make_unique<Record>();
  *record = {.version = Record::kVersion,
             .flags = Record::kEnabled,
             .size = kCellsPerSide,
             .grid = grid.address,
             .grid_size = static_cast<u32>(grid.bytes.size())};
  for (u32 i = 0; i < kCellsPerSide - 1; ++i) record->columns[i] = record->rows[i] = kColumn * (i + 1);
  const auto cell = [&](u32 colour, u32 i) -> u32& {
    return grid.at<u32>((colour * kCellsPerSide * kCellsPerSide + i) * sizeof(u32));
  };
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 i = 0; i < kCellsPerSide * kCellsPerSide; ++i)
      cell(colour, i) = (1 << 28) - (colour ? 0 : i % kCellsPerSide << 25);
  EXPECT_EQ(driver.set_record(kUniformity, *record), CallStatus());
  constexpr u32 kIsUsed = static_cast<u32>(GXV::RuntimeProperty::uniformity2D);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kIsUsed, true), CallStatus());
  EXPECT_LT(difference([](const Colour& signal, u32 x, u32) {
              const Colour light = each<decode>(signal);
              return each<encode>({light[0] * (1 - x / 8.0 / kColumn), light[1], light[2]});
            }),
            1);

  const u32 before = std::exchange(cell(0, 7), 0);
  EXPECT_EQ(driver.read_block_into_buffer(kUniformity, *record), CallStatus());
  EXPECT_EQ(cell(0, 7), before);
  record->grid_size = 8;
  EXPECT_EQ(driver.read_block_into_buffer(kUniformity, *record), CallStatus(GXV_INVALID));
  EXPECT_EQ(driver.read_block_into_buffer(kUniformity, UniformityGridRecord{}), CallStatus(GXV_INVALID));
  EXPECT_TRUE(machine.session.syslog.has_line("get_buf: invalid buffer"));
  record->flags |= UniformityGridRecord::kSecondOrderInterpolation;
  EXPECT_EQ(driver.set_record(kUniformity, *record), CallStatus(GXV_INVALID));
  record->grid_size = static_cast<u32>(grid.bytes.size());
  EXPECT_EQ(driver.set_record(kUniformity, *record), CallStatus(GXV_UNSUPPORTED));
  record->flags &= static_cast<u8>(~UniformityGridRecord::kSecondOrderInterpolation);

  // Before the firmware reads the grid, it asks the host to prepare the grid's memory, which the host may refuse.
  // Afterwards, it notifies the host that it has read the grid.
  constexpr Call<'D453', std::array<u8, 20>(std::array<u8, 32>)> kLend;
  constexpr Call<'D454', u32(u32, u32)> kPrepare;
  constexpr Call<'D455', u32(u32, u32)> kComplete;
  constexpr u32 kNoResources = 10;
  u32 prepared = 0, completed = 0, refusal = 0;
  driver.link.answer(kPrepare, [&](u32, u32) {
    ++prepared;
    return refusal;
  });
  driver.link.answer(kComplete, [&](u32, u32) {
    ++completed;
    return 0;
  });
  EXPECT_EQ(driver.set_record(kUniformity, *record), CallStatus());
  EXPECT_TRUE(prepared == 1 && completed == 1);
  refusal = 1;
  EXPECT_EQ(driver.set_record(kUniformity, *record).code, kNoResources);
  EXPECT_TRUE(prepared == 2 && completed == 1);
  refusal = 0;
  record->grid_size = 0xFFFF'FFFF;  // exceeds the address space
  EXPECT_EQ(driver.read_block_into_buffer(kUniformity, *record).code, kNoResources);
  record->grid_size = static_cast<u32>(grid.bytes.size());
  driver.link.answer(kLend, [](const auto&) { return std::array<u8, 20>{}; });
  EXPECT_EQ(driver.read_block_into_buffer(kUniformity, *record).code, kNoResources);
}

TEST_F(PanelLight, EachRegionHasItsOwnCorrection) {
  constexpr u32 kUniformity = 19, kTemperatures = 1;
  constexpr s32 kDegree = 1 << 16;
  const auto grid = std::make_unique<UniformityRecord>();
  *grid = {.version = 1, .is_enabled = 1};
  const auto warmth = std::make_unique<TempComp2DRecord>();
  *warmth = {
      .version = 1, .parts = kHasTable | kHasTemperatures | kHasAxes, .range = {0, 64 * kDegree}, .count = 2};
  warmth->entries[0] = {0, {kOne, kOne, kOne}};
  warmth->entries[1] = {64 * kDegree, {kOne, kOne, 0}};
  constexpr u32 kColumn = 24, kRow = 30;
  for (u32 i = 0; i < UniformityRecord::kCellBoundaryCount; ++i) {
    grid->columns[i] = warmth->columns[i] = kColumn * (i + 1);
    grid->rows[i] = warmth->rows[i] = kRow * (i + 1);
  }
  for (u32 row = 0; row < UniformityRecord::kCellsPerSide; ++row)
    for (u32 column = 0; column < UniformityRecord::kCellsPerSide; ++column) {
      for (auto& plane : grid->grid) plane[row][column] = 1 << 28;
      grid->grid[0][row][column] -= column << 23;  // red gets darker towards the right
      // The panel gets warmer towards the bottom, and the correction for warm pixels makes blue darker.
      warmth->temperatures[row][column] = static_cast<s32>(2 * row) * kDegree;
    }
  EXPECT_EQ(driver.set_record(kUniformity, *grid), CallStatus());
  EXPECT_EQ(driver.set_record(kTemperatures, *warmth), CallStatus());
  for (const auto id :
       {GXV::RuntimeProperty::uniformity2D, GXV::RuntimeProperty::enable2DTemperatureCorrection})
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, static_cast<u32>(id), true), CallStatus());
  const auto evened = [](const Colour& signal, u32 x, u32 y) {
    const Colour light = each<decode>(signal);
    const double column = static_cast<double>(x) / kColumn, row = static_cast<double>(y) / kRow;
    return each<encode>({light[0] * (1 - column / 32), light[1], light[2] * (1 - row / 32)});
  };
  EXPECT_LT(difference(evened), 1);
}

TEST_F(PanelLight, FollowsTheHostsBrightness) {
  const auto brightness_at = [&](double nits) {
    EXPECT_EQ(set(Id::brightnessLevel, static_cast<u32>(nits * kOne)), CallStatus());
    EXPECT_LT(difference(unchanged), 0.01) << nits;
    EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
    return brightness();
  };
  // The panel is still dark when the first brightness is set, which must take effect all the same.
  std::vector<u32> seen;
  for (const u32 nits : {5, 50, 200, 600}) seen.push_back(brightness_at(nits));
  EXPECT_TRUE(std::ranges::is_sorted(seen, std::less_equal()));
  EXPECT_EQ(driver.numbers["Brightness_Scale"], kOne);
  driver.switch_power(false);
  driver.switch_power(true);
  EXPECT_LT(difference(unchanged), 0.01);
  EXPECT_EQ(brightness(), seen[3]);

  EXPECT_EQ(set(Id::blNitsCap, 200 << 16), CallStatus());
  EXPECT_LT(difference(unchanged), 0.01);
  EXPECT_EQ(brightness(), seen[2]);
  // The panel can't be this dark, so the picture is dimmed instead.
  EXPECT_EQ(set(Id::brightnessLevel, 5 * kOne / 2), CallStatus());
  EXPECT_LT(difference(dimmed(0.5, 0.5, 0.5)), kRounding);
  EXPECT_EQ(brightness(), seen[0]);
}

// Correcting the white point removes light, so the panel must become brighter.
TEST_F(PanelLight, CompensatesForTheLightLostByWhitePointCorrection) {
  constexpr u32 kWhite = 9, kWhitePoint = 5;
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(set(Id::brightnessLevel, 200 << 16), CallStatus());
  const u32 before = brightness();
  MatrixRecord dim{};
  for (const u32 diagonal : {3, 7, 11}) dim[diagonal] = s64{1} << 32;
  dim[7] /= 2;  // halves the green light
  const auto bytes = std::bit_cast<MatrixBytes>(dim);
  EXPECT_EQ(driver.link.call(host_calls::set_matrix, kWhite, &bytes), CallStatus());
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_GT(brightness(), before);
  EXPECT_EQ(driver.link.call(host_calls::set_compensation_enable, kWhitePoint, 0), CallStatus());
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(brightness(), before);
}

// The host's driver may provide a table from the factory with the gain of each colour at each brightness.
TEST_F(PanelLight, ColoursAreCorrectedForEachBrightness) {
  constexpr u32 kHighest = 650 << 16;
  const u32 table[] = {1, 0, kOne, kOne, kOne, kHighest, kOne / 2, kOne, kOne / 4};
  const auto bytes = std::as_bytes(std::span(table));
  std::vector<u8>& stored = driver.product["display-backlight-compensation-v1"];
  for (const std::byte each : bytes) stored.push_back(static_cast<u8>(each));
  EXPECT_EQ(driver.link.call(host_calls::refresh_brightness_service), CallStatus());
  EXPECT_EQ(set(Id::brightnessLevel, 100 << 16), CallStatus());
  for (const bool on : {true, false, true}) {
    EXPECT_EQ(driver.link.call(host_calls::set_compensation_enable, kBacklight, on), CallStatus());
    EXPECT_LT(on ? difference(dimmed(0.5, 1, 0.25)) : difference(unchanged), 1) << on;
  }
}

TEST_F(PanelLight, IsCorrectedByTheTemperatureOfTheDevice) {
  set_temperature_gains({0, kOne, kOne});
  set_device_temperature(10);
  EXPECT_EQ(driver.link.call(host_calls::refresh_temperature_services), CallStatus());
  EXPECT_LT(difference(dimmed(0.8)), 1);
  // The firmware reads the device's temperature only once, so it ignores this change.
  set_device_temperature(40);
  EXPECT_EQ(driver.link.call(host_calls::refresh_temperature_services), CallStatus());
  EXPECT_LT(difference(dimmed(0.8)), 1);
}

// The parameter selects whether the host reports the temperature of the whole panel, of the panel's regions, or both. A
// region without a sensor has the temperature of the whole panel.
struct MeasuredTemperatures : PanelLight, testing::WithParamInterface<u32> {};
TEST_P(MeasuredTemperatures, AreReadFromTheHostEverySecond) {
  enum : u32 { kWhole = 1, kParts = 2 };  // flags that may be combined
  constexpr u32 kByParts = 1;             // number of the record with the settings for each region
  const bool has_whole = GetParam() & kWhole, has_parts = GetParam() & kParts;
  set_temperature_gains({0, kOne, kOne});
  const auto parts = std::make_unique<TempComp2DRecord>();
  *parts = {.version = 1, .parts = kHasTable, .range = {0, 60 << 16}, .count = 2};
  parts->entries[0] = {0, {kOne, kOne, kOne}};
  parts->entries[1] = {60 << 16, {kOne, kOne, 0}};
  EXPECT_EQ(driver.set_record(kByParts, *parts), CallStatus());
  set_device_temperature(10);
  driver.registry.node["temperature-feed"] = {GetParam()};
  EXPECT_TRUE(driver.link.call(host_calls::start_tarmac_gated));
  const auto after_seconds = [&](u32 seconds, double red, double blue) {
    machine.session.run_for(seconds * soc::kSecond);
    return difference(dimmed(red, 1, blue));
  };
  if (has_whole) {
    set_device_temperature(-5);
    EXPECT_LT(after_seconds(2, 1, 1), 1);
  }
  set_device_temperature(20);
  if (has_whole) {
    EXPECT_LT(after_seconds(2, 0.6, 1), 1);
  }
  EXPECT_EQ(set(Id::disableTempComp, true), CallStatus());
  set_device_temperature(40);
  if (has_whole) {
    EXPECT_LT(after_seconds(2, 0.6, 1), 1);
  }
  EXPECT_EQ(set(Id::disableTempComp, false), CallStatus());
  // If the host reports no temperature, 30 degrees are assumed.
  EXPECT_EQ(set(Id::enableDefaultTemperatureCorrection, true), CallStatus());
  EXPECT_EQ(set(Id::enable2DTemperatureCorrection, has_parts), CallStatus());
  EXPECT_LT(has_parts ? after_seconds(7, 1, 0.5) : after_seconds(2, 0.4, 1), 1);
}
INSTANTIATE_TEST_SUITE_P(, MeasuredTemperatures, testing::Values(1, 2, 3));

// The system management controller stores a record of the panel's colour accuracy.
TEST_F(PanelLight, HostCanResetTheStoredMeasurementsOfPanelColours) {
  EXPECT_EQ(driver.link.call(host_calls::init_ca_pmu), CallStatus());
  // The service of the management controller needs this time to start.
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(set(Id::resetAPTCA, true), CallStatus());
  // Storing fails, because the simulated management controller does not have the key 'DCAL' yet.
  EXPECT_TRUE(machine.session.run_until(
      [&] { return machine.session.syslog.has_line("save_pmu_data failed with 0x"); }));
  std::vector<std::size_t> saved;
  machine.controller.actions['DCAL'] = [&](std::span<const std::byte> record) {
    saved.push_back(record.size());
    return std::vector<std::byte>();
  };
  for (const Id property : {Id::resetAPTCA, Id::publishChargeValues}) {
    EXPECT_EQ(set(property, true), CallStatus());
    EXPECT_FALSE(driver.link.call(host_calls::get_boolean, static_cast<u32>(property)));
  }
  EXPECT_TRUE(machine.session.run_until([&] { return !saved.empty(); }));
  EXPECT_EQ(saved, std::vector<std::size_t>{64});
  EXPECT_EQ(driver.numbers.count("PanelChargeMax"), 1u);
}
}  // namespace
