// needs: images/dispfw
// What the host's colour settings make of a picture, compared with what they mean.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "display/blocks/colour/prc_records.h"
#include "display/blocks/dimming/record.h"
#include "display/colour/conversions.h"
#include "display/colour/primaries.h"
#include "display/compensation/records.h"
#include "display/pipeline/dimming_records.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/panel_calibration.h"

namespace {
constexpr u32 kWidth = 128, kHeight = 64;  // of the picture, in a corner of the panel
using Colour = std::array<double, 3>;      // red, green, blue

double decode(double x) { return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); }
double encode(double x) { return x < 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055; }

template <double (*curve)(double)>
Colour each(const Colour& colour) {
  return {curve(colour[0]), curve(colour[1]), curve(colour[2])};
}
Colour through(const Matrix3& matrix, const Colour& colour) {
  Colour result{};
  for (u32 i = 0; i < 9; ++i) result[i / 3] += matrix[i] * colour[i % 3];
  return result;
}

struct Colours : testing::Test {
  Colours() {
    machine.session.boot();
    driver.connect();
    for (u32 y = 0; y < kHeight; ++y)
      for (u32 x = 0; x < kWidth; ++x) photo.pixel(x, y) = 0xFF00'0000 | static_cast<u32>(random());
  }

  // How far the panel is from what `expected` makes of each signal, in 255ths.
  template <typename Expected>
  double difference(Expected expected) {
    driver.wait(driver.show({{photo}}, ++swaps_));
    double most = 0;
    for (u32 y = 0; y < kHeight; ++y)
      for (u32 x = 0; x < kWidth; ++x) {
        const u32 pixel = photo.pixel(x, y), shown = machine.pipe.picture.at(x, y);
        const Colour signal{(pixel >> 16 & 0xFF) / 255.0, (pixel >> 8 & 0xFF) / 255.0,
                            (pixel & 0xFF) / 255.0};
        const Colour wanted = expected(signal, x, y);
        for (u32 i = 0; i < 3; ++i)
          most = std::max(most,
                          std::abs(std::clamp(wanted[i], 0.0, 1.0) * 255 - (shown >> (16 - 8 * i) & 0xFF)));
      }
    return most;
  }
  static Colour unchanged(const Colour& signal, u32, u32) { return signal; }

  std::mt19937 random{1};
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  const host::Surface photo = driver.allocate(kWidth, kHeight);
  u32 swaps_ = 0;
};
constexpr double kRounding = 0.55;

TEST_F(Colours, AMatrixWorksOnLightInSrgb) {
  EXPECT_LT(difference(unchanged), 0.01);
  // Darker, and a little of each colour in the next one
  constexpr Matrix3 kTint{0.5, 0.25, 0, 0, 0.75, 0, 0.125, 0, 0.5};
  MatrixRecord record{};
  for (u32 i = 0; i < 9; ++i) record[3 + i] = static_cast<s64>(kTint[i] * 0x1p32);
  constexpr u32 kPictureMatrix = 10;
  const auto bytes = std::bit_cast<MatrixBytes>(record);
  EXPECT_EQ(driver.link.call(host_calls::set_matrix, kPictureMatrix, &bytes), HostCode());
  MatrixRecord back{};
  EXPECT_EQ(driver.link.call(host_calls::get_matrix, kPictureMatrix, &back), HostCode());
  EXPECT_EQ(back, record);

  const Matrix3 to_srgb = product(inverse(rgb_to_xyz(kRec709)), rgb_to_xyz(kDisplayP3));
  const Matrix3 all = product(inverse(to_srgb), product(kTint, to_srgb));
  const auto tinted = [&](const Colour& signal, u32, u32) {
    Colour light = through(all, each<decode>(signal));
    for (double& value : light) value = std::max(value, 0.0);
    return each<encode>(light);
  };
  EXPECT_LT(difference(tinted), 1.5);  // coefficients have 12 bits behind the point

  EXPECT_EQ(driver.link.call(host_calls::set_matrix, 7, &bytes), HostCode(GXV_INVALID));
}

TEST_F(Colours, TheSignalGoesThroughTheConversionThatTheHostChooses) {
  constexpr u32 kProperty = static_cast<u32>(GXV::RuntimeProperty::blendOutCSCMethod);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, kInversion), HostCode());
  EXPECT_LT(difference([](const Colour& signal, u32, u32) {
              return Colour{1 - signal[0], 1 - signal[1], 1 - signal[2]};
            }),
            1);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, kLuma), HostCode());
  EXPECT_LT(difference([](const Colour& signal, u32, u32) {
              const double luma = 0.299 * signal[0] + 0.587 * signal[1] + 0.114 * signal[2];
              return Colour{luma, luma, luma};
            }),
            1);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, 0), HostCode());
  EXPECT_LT(difference(unchanged), 0.01);
}

TEST_F(Colours, EachPolarityHasItsCurvesOfThePanel) {
  const auto record = std::make_unique<PrcCurves>();
  constexpr u32 kCurves = 2, kSettings = 3;
  EXPECT_EQ(driver.get_record(kCurves, *record, {1, 0, 1}), HostCode());
  for (auto& curve : record->curves)
    for (u16& value : curve) value /= 2;
  EXPECT_EQ(driver.set_record(kCurves, *record, {1, 0, 1}), HostCode());
  PrcSettings settings{.version = kPrcVersion, .parts = PrcSettings::kPattern};
  for (u32 i = 0; i < 64; ++i) settings.pattern[i][1] = i % 2;  // green, in every other column
  EXPECT_EQ(driver.set_record(kSettings, settings), HostCode());
  EXPECT_LT(difference([](const Colour& signal, u32 x, u32) {
              return Colour{signal[0], x % 2 ? signal[1] / 2 : signal[1], signal[2]};
            }),
            kRounding);
  EXPECT_EQ(driver.set_record(kSettings, *record), HostCode(GXV_INVALID));
}

TEST_F(Colours, APanelIsCorrectedByItsTemperatureAndMadeDarker) {
  constexpr u32 kOne = 0x1'0000, kTemperatures = 0;
  TempCompRecord record{.version = 1, .parts = kHasTable | kHasTemperatures};
  record.plain.count = 2;
  record.plain.entries[0] = {0, {kOne, kOne, kOne}};
  record.plain.entries[1] = {50 << 16, {kOne / 2, kOne, kOne * 3 / 4}};
  EXPECT_EQ(driver.set_record(kTemperatures, record), HostCode());
  constexpr u32 kOfThePanel = 0;  // a parameter, by quarters
  constexpr u64 kDegrees = 25 << 16;
  EXPECT_EQ(driver.link.call(host_calls::set_parameters, kOfThePanel,
                             {kDegrees - 9, kDegrees + 9, kDegrees, kDegrees}, 4),
            HostCode());
  const auto weakened = [](double by) {
    return [by](const Colour& signal, u32, u32) {
      const Colour light = each<decode>(signal);
      return each<encode>({light[0] * 0.75 * by, light[1] * by, light[2] * 0.875 * by});
    };
  };
  EXPECT_LT(difference(weakened(1)), kRounding);
  constexpr u32 kCorrection = static_cast<u32>(GXV::RuntimeProperty::brightnessCorrection);
  EXPECT_EQ(driver.link.call(host_calls::set_fixed, kCorrection, kOne / 4), HostCode());
  EXPECT_LT(difference(weakened(0.25)), kRounding);
  EXPECT_EQ(driver.link.call(host_calls::set_fixed, kCorrection, 2 * kOne), HostCode());
  EXPECT_EQ(driver.link.call(host_calls::get_fixed, kCorrection), kOne);
  EXPECT_LT(difference(weakened(1)), kRounding);
}

// What a correction takes from the picture the pixel compensation can give back.
TEST_F(Colours, ADimmedPictureIsMadeBrighter) {
  constexpr u32 kCompensation = 20, kOne = PCCConfigRecord::kGainOne;
  for (u32 i = 0; i < 3; ++i) EXPECT_LT(difference(unchanged), 0.01);
  const auto record = std::make_unique<PCCConfigRecord>();
  EXPECT_EQ(driver.get_record(kCompensation, *record), HostCode());
  EXPECT_EQ(record->gain, kOne);
  record->gain = 2 * kOne;
  EXPECT_EQ(driver.set_record(kCompensation, *record), HostCode());
  const auto brighter = [](const Colour& signal, u32, u32) {
    const Colour light = each<decode>(signal);
    return each<encode>({light[0] * 2, light[1] * 2, light[2] * 2});
  };
  EXPECT_LT(difference(brighter), kRounding);
  driver.switch_power(false);
  driver.switch_power(true);
  for (u32 i = 0; i < 2; ++i) driver.wait(driver.show({{photo}}, 100 + i));
  EXPECT_LT(difference(brighter), kRounding);
  constexpr u32 kCorrection = static_cast<u32>(GXV::RuntimeProperty::brightnessCorrection);
  EXPECT_EQ(driver.link.call(host_calls::set_fixed, kCorrection, 0x8000), HostCode());
  EXPECT_LT(difference(unchanged), kRounding);
}

// Layers leave room for what is brighter than white. Where the host wants steps, the panel makes up for them.
TEST_F(Colours, LayersGiveAsMuchOfTheirLightAsTheHostWants) {
  constexpr u32 kRamp = 37, kHeadroom = 38, kNits = 100;
  constexpr u32 kLevel = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  const auto darkened = [](const Colour& signal, u32, u32) {
    return Colour{signal[0] / 2, signal[1] / 2, signal[2] / 2};
  };
  const auto brightness = [&] {
    machine.session.run_for(50 * soc::kMillisecond);
    return machine.panel.brightness();
  };
  EXPECT_EQ(driver.link.call(host_calls::set_fixed, kLevel, kNits << 16), HostCode());
  EXPECT_LT(difference(unchanged), 0.01);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  const u32 usual = brightness();
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  EXPECT_LT(difference(darkened), 1);
  EXPECT_EQ(brightness(), usual);
  HeadroomRecord headroom;
  EXPECT_EQ(driver.get_record(kHeadroom, headroom), HostCode());
  EXPECT_EQ(headroom.gain, 0x8000);
  EXPECT_EQ(headroom.layers[0].surface, photo.description.id);

  constexpr u32 kSteps = 60;  // nearly a second
  EXPECT_EQ(driver.set_record(kRamp, DimmingRampRecord{.version = 1, .floor = 0x1'0000, .steps_up = kSteps}),
            HostCode());
  driver.link.call(host_calls::set_dimming_factor, 0.0f);
  EXPECT_GT(brightness(), usual * 5 / 4);
  EXPECT_LT(difference(darkened), 40);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(brightness(), usual);
  EXPECT_LT(difference(unchanged), 0.01);

  // Or the host darkens the picture itself, and gets the light back behind the blender.
  constexpr u32 kByLayers = static_cast<u32>(GXV::RuntimeProperty::enableHighGrayOD);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kByLayers, false), HostCode());
  driver.link.call(host_calls::set_dimming_factor, 0.5f);
  EXPECT_LT(difference([](const Colour& signal, u32, u32) {
              const Colour light = each<decode>(signal);
              return each<encode>({light[0] * 2, light[1] * 2, light[2] * 2});
            }),
            kRounding);
}

// More than a record can hold lies in the host's own memory.
TEST_F(Colours, ALargeGridMakesThePanelAlike) {
  constexpr u32 kUniformity = 19, kCells = 9, kColumn = 50;
  using Record = UniformityGridRecord;
  const host::Buffer grid = machine.session.memory.allocate(3 * kCells * kCells * sizeof(u32));
  const auto record = std::make_unique<Record>();
  *record = {.version = Record::kVersion,
             .flags = Record::kEnabled,
             .size = kCells,
             .grid = grid.address,
             .grid_size = static_cast<u32>(grid.bytes.size())};
  for (u32 i = 0; i < kCells - 1; ++i) record->columns[i] = record->rows[i] = kColumn * (i + 1);
  const auto cell = [&](u32 colour, u32 i) -> u32& {
    return grid.at<u32>((colour * kCells * kCells + i) * sizeof(u32));
  };
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 i = 0; i < kCells * kCells; ++i) cell(colour, i) = (1 << 28) - (colour ? 0 : i % kCells << 25);
  EXPECT_EQ(driver.set_record(kUniformity, *record), HostCode());
  constexpr u32 kIsUsed = static_cast<u32>(GXV::RuntimeProperty::uniformity2D);
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kIsUsed, true), HostCode());
  EXPECT_LT(difference([](const Colour& signal, u32 x, u32) {
              const Colour light = each<decode>(signal);
              return each<encode>({light[0] * (1 - x / 8.0 / kColumn), light[1], light[2]});
            }),
            1);

  const u32 before = std::exchange(cell(0, 7), 0);
  EXPECT_EQ(driver.get_buffer(kUniformity, *record), HostCode());
  EXPECT_EQ(cell(0, 7), before);
  record->grid_size = 8;
  EXPECT_EQ(driver.get_buffer(kUniformity, *record), HostCode(GXV_INVALID));
  EXPECT_EQ(driver.set_record(kUniformity, *record), HostCode(GXV_INVALID));
}

TEST_F(Colours, PartsOfThePanelAreMadeAlike) {
  constexpr u32 kUniformity = 19, kTemperatures = 1;
  constexpr s32 kDegree = 1 << 16;
  constexpr u32 kOne = 0x1'0000;
  const auto grid = std::make_unique<UniformityRecord>();
  *grid = {.version = 1, .is_enabled = 1};
  const auto warmth = std::make_unique<TempComp2DRecord>();
  *warmth = {
      .version = 1, .parts = kHasTable | kHasTemperatures | kHasAxes, .range = {0, 64 * kDegree}, .count = 2};
  warmth->entries[0] = {0, {kOne, kOne, kOne}};
  warmth->entries[1] = {64 * kDegree, {kOne, kOne, 0}};
  constexpr u32 kColumn = 24, kRow = 30;
  for (u32 i = 0; i < UniformityRecord::kBounds; ++i) {
    grid->columns[i] = warmth->columns[i] = kColumn * (i + 1);
    grid->rows[i] = warmth->rows[i] = kRow * (i + 1);
  }
  for (u32 row = 0; row < UniformityRecord::kCells; ++row)
    for (u32 column = 0; column < UniformityRecord::kCells; ++column) {
      for (auto& plane : grid->grid) plane[row][column] = 1 << 28;
      grid->grid[0][row][column] -= column << 23;  // the red light fades to the right
      warmth->temperatures[row][column] = static_cast<s32>(2 * row) * kDegree;  // and the blue one downwards
    }
  EXPECT_EQ(driver.set_record(kUniformity, *grid), HostCode());
  EXPECT_EQ(driver.set_record(kTemperatures, *warmth), HostCode());
  for (const auto id :
       {GXV::RuntimeProperty::uniformity2D, GXV::RuntimeProperty::enable2DTemperatureCorrection})
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, static_cast<u32>(id), true), HostCode());
  const auto evened = [](const Colour& signal, u32 x, u32 y) {
    const Colour light = each<decode>(signal);
    const double column = static_cast<double>(x) / kColumn, row = static_cast<double>(y) / kRow;
    return each<encode>({light[0] * (1 - column / 32), light[1], light[2] * (1 - row / 32)});
  };
  EXPECT_LT(difference(evened), 1);
}

TEST_F(Colours, ThePanelIsAsBrightAsTheHostWants) {
  constexpr u32 kLevel = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  const auto brightness_at = [&](u32 nits) {
    EXPECT_EQ(driver.link.call(host_calls::set_fixed, kLevel, nits << 16), HostCode());
    EXPECT_LT(difference(unchanged), 0.01);
    EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
    machine.session.run_for(50 * soc::kMillisecond);
    return machine.panel.brightness();
  };
  u32 before = 0;  // the first level comes while the panel is still dark
  for (const u32 nits : {50, 200, 600}) {
    const u32 brightness = brightness_at(nits);
    EXPECT_GT(brightness, before) << nits;
    before = brightness;
  }
  driver.switch_power(false);
  driver.switch_power(true);
  EXPECT_LT(difference(unchanged), 0.01);
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(machine.panel.brightness(), before);

  // A white that has less light than the panel could give gets some of it back.
  constexpr u32 kWhite = 9, kWhitePoint = 5;
  before = brightness_at(200);
  MatrixRecord dim{};
  for (const u32 diagonal : {3, 7, 11}) dim[diagonal] = s64{1} << 32;
  dim[7] /= 2;  // green
  const auto bytes = std::bit_cast<MatrixBytes>(dim);
  EXPECT_EQ(driver.link.call(host_calls::set_matrix, kWhite, &bytes), HostCode());
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_GT(machine.panel.brightness(), before);
  EXPECT_EQ(driver.link.call(host_calls::set_compensation_enable, kWhitePoint, 0), HostCode());
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(machine.panel.brightness(), before);
}

TEST_F(Colours, WhatThePanelHasBecomeIsForgottenWhenTheHostWants) {
  std::vector<std::size_t> saved;
  machine.controller.actions['DCAL'] = [&](std::span<const std::byte> record) {
    saved.push_back(record.size());
    return std::vector<std::byte>();
  };
  constexpr u32 kReset = static_cast<u32>(GXV::RuntimeProperty::resetAPTCA);
  constexpr u32 kPublish = static_cast<u32>(GXV::RuntimeProperty::publishChargeValues);
  EXPECT_EQ(driver.link.call(host_calls::init_ca_pmu), HostCode());
  machine.session.run_for(100 * soc::kMillisecond);  // the controller's service starts late
  for (const u32 property : {kReset, kPublish}) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, property, true), HostCode());
    EXPECT_FALSE(driver.link.call(host_calls::get_boolean, property));
  }
  EXPECT_TRUE(machine.session.run_until([&] { return !saved.empty(); }));
  EXPECT_EQ(saved, std::vector<std::size_t>{64});
  EXPECT_EQ(driver.figures.count("PanelChargeMax"), 1u);
}

// The factory's data may come at any time, as a property of the platform expert.
TEST_F(Colours, ThePanelIsCorrectedAsTheFactoryHasMeasured) {
  machine.sessions(34).connect();
  const auto publish = [&](std::string_view key, std::span<const u8> data) {
    EXPECT_EQ(machine.sessions(34)["pyxexpert-service"].set(key, std::as_bytes(data)), IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
  };
  PanelCurves curves;
  for (u32 channel = 0; channel < 3; ++channel)
    for (u32 i = 0; i < kPanelCurveEntries; ++i)
      curves[channel][i] = static_cast<u16>(64 * i - i * (256 - i) / (8u << channel));
  publish("gamma-calibration-lut", host::panel_calibration(curves));
  const auto corrected = [](const Colour& signal, u32, u32) {
    Colour result;
    for (u32 i = 0; i < 3; ++i)
      result[i] = signal[i] - signal[i] * (1 - signal[i]) * 256 * 256 / (8 << i) / 0x4000;
    return result;
  };
  EXPECT_LT(difference(corrected), kRounding);

  publish("gamma-calibration-lut", std::vector<u8>{0, 2, 0, 0, 1});  // nonsense: the panel as it is
  EXPECT_LT(difference(unchanged), 0.01);
}
}  // namespace
