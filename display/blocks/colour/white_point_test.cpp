#include "display/blocks/colour/white_point.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/native/pipe.h"

namespace {
constexpr u32 kControl = 0x78004, kMatrix = 0x7801C, kTemperatureGain = 0x7804C, kTemperatureLut = 0x78160;
constexpr u32 kBacklightGain = 0x7822C, kBacklightLut = 0x78230;
constexpr u32 kColumns = 0x78050, kColumnSteps = 0x780D8, kCells = 0x7A000, kPlanes = 0x7A510;
constexpr u32 kOne = 0x1'0000;
constexpr s32 kDegree = 1 << 16;
using Id = GXV::RuntimeProperty;

struct WhitePoint : testing::Test {
  WhitePoint() {
    pipe.width = 340;
    pipe.height = 170;
    compensation.did_boot();
    block.did_boot();
    block.matrix().register_matrix_handler(primary);
    block.matrix().register_matrix_handler(white);
    block.did_power_on();
    frame();
  }
  void frame() { EXPECT_EQ(block.program_frame({}, false), GXV_OK); }
  u32 at(u32 offset) { return static_cast<u32>(pipe.registers.get(offset)); }
  template <typename Record>
  GXVStatus set(u32 type, const Record& record) {
    return pipe.block_data.set_block_data(type, {}, {reinterpret_cast<const u8*>(&record), sizeof record});
  }

  NativePipe pipe;
  GXV::MatrixHandler primary{0}, white{1};
  PanelCompensation compensation{pipe, primary};
  GXV::UPBlock_WPC_UC block{pipe, compensation};
};

TEST_F(WhitePoint, IsBypassedWithoutCorrections) {
  EXPECT_EQ(at(kControl), 0u);
  pipe.registers.logs = true;
  frame();
  EXPECT_TRUE(pipe.registers.writes.empty());
}

// Reading a changed matrix must not prevent the hardware from receiving it.
TEST_F(WhitePoint, ReturnsTheCurrentMatrix) {
  const auto diagonal = [&] {
    const MatrixRecord matrix = block.get_matrix_fixed();
    return std::array{matrix[3], matrix[7], matrix[11]};
  };
  EXPECT_EQ(diagonal(), (std::array{kOne32, kOne32, kOne32}));
  MatrixRecord warm{};
  warm[3] = warm[7] = kOne32;
  warm[11] = kOne32 / 2;
  primary.set(warm);
  EXPECT_EQ(diagonal(), (std::array{kOne32, kOne32, kOne32 / 2}));
  frame();
  EXPECT_EQ(at(kMatrix + 32), 0x800u);
  primary.set_enabled(false);
  frame();
  EXPECT_EQ(diagonal(), (std::array{kOne32, kOne32, kOne32}));
}

TEST_F(WhitePoint, AppliesTheBrightnessAndReportsTheLuminanceOfWhite) {
  MatrixRecord warm{};
  warm[3] = kOne32;
  warm[7] = kOne32 * 3 / 4;
  warm[11] = kOne32 / 2;
  primary.set(warm);
  frame();
  EXPECT_EQ(at(kControl), 3u);
  EXPECT_EQ(at(kMatrix), 0x1000u);
  EXPECT_EQ(at(kMatrix + 32), 0x800u);
  u32 half = kOne / 2;
  block.matrix().set_scale(&half);
  block.matrix().scale_changed();
  frame();
  EXPECT_EQ(at(kMatrix), 0x800u);
  EXPECT_EQ(block.get_matrix_fixed()[3], kOne32 / 2);

  // The host's matrix makes white darker. The reported luminance contains this reduction, but not the one by the
  // panel's calibration.
  pipe.screen_space = kUnknownSpace;
  MatrixRecord dim{};
  for (const u32 i : {3, 7, 11}) dim[i] = kOne32;
  white.set(dim);
  frame();
  EXPECT_EQ(pipe.white_luminance, kOne);
  dim[11] = 0;
  white.set(dim);
  frame();
  EXPECT_NEAR(pipe.white_luminance, 0.9278 * kOne, 4);
  white.set_enabled(false);
  EXPECT_EQ(pipe.white_luminance, kOne);
}

// A picture can forbid changes by the stages after the colour manager (`has_no_panel_stages`). For such a picture, this
// block does not apply the brightness, and is only enabled if the picture has a matrix of its own.
TEST_F(WhitePoint, IgnoresBrightnessIfThePictureForbidsPanelCorrections) {
  u32 half = kOne / 2;
  block.matrix().set_scale(&half);
  block.matrix().scale_changed();
  DisplayColorState state{.is_active = true};
  block.matrix().set_reference(&state);
  const auto expect = [&](u32 control, u32 red, u32 blue) {
    block.matrix().reference_changed();
    frame();
    EXPECT_EQ(at(kControl), control);
    EXPECT_EQ(at(kMatrix), red);
    EXPECT_EQ(at(kMatrix + 32), blue);
  };
  expect(3, 0x800, 0x800);
  state.has_no_panel_stages = true;
  expect(0, 0x800, 0x800);
  state.matrix = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0.5f};
  expect(3, 0x1000, 0x800);
}

TEST_F(WhitePoint, CorrectsColoursByTemperature) {
  TempCompRecord record{.version = 1, .parts = kHasTable | kHasTemperatures};
  record.plain.count = 2;
  record.plain.entries[0] = {0, {kOne, kOne, kOne}};
  record.plain.entries[1] = {64 * kDegree, {kOne, kOne, kOne / 2}};
  for (s32& temperature : record.plain.temperatures) temperature = 16 * kDegree;
  EXPECT_EQ(set(0, record), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0xDu);
  EXPECT_EQ(at(kTemperatureGain), 64u << 1 | 1);
  EXPECT_EQ(at(kTemperatureLut), 0x8'0000u);
  EXPECT_EQ(at(kTemperatureLut + 4 * 50), 0x4'0000u);

  pipe.registers.logs = true;
  compensation.temperature.set_temperature(32 * kDegree);
  frame();
  EXPECT_EQ(pipe.registers.writes.size(), 1u);  // the table has not changed
  EXPECT_EQ(at(kTemperatureGain), 128u << 1 | 1);
  EXPECT_EQ(pipe.properties.set(Id::temperatureCompensationEnable, false), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0u);
  EXPECT_EQ(pipe.published.at("InitialPanelTemperature"), 16u << 16);
}

// A table with a row for each brightness is sent in several pages. The current brightness must be applied to the new
// table.
TEST_F(WhitePoint, NewCorrectionTableUsesTheCurrentBrightness) {
  compensation.temperature.set_temperature(16 * kDegree);
  compensation.set_level(300 << 16);
  TempCompRecord record{.version = 3, .parts = kHasTable};
  record.grid.rows = 3;
  record.grid.count = 1;
  const struct {
    s32 nits;
    u32 blue;
  } rows[] = {{100, kOne}, {200, kOne / 2}, {400, 0}};
  for (u64 page = 0; page < std::size(rows); ++page) {
    record.grid.row_key = rows[page].nits << 16;
    record.grid.entries[0] = {0, {kOne, kOne, rows[page].blue}};
    const std::span bytes(reinterpret_cast<const u8*>(&record), sizeof record);
    EXPECT_EQ(pipe.block_data.set_block_data(0, {&page, 1}, bytes), GXV_OK);
  }
  frame();
  EXPECT_EQ(at(kTemperatureLut + 4 * 17 * 2), 0x8'0000u / 4);
  const u64 page = 1;
  EXPECT_EQ(pipe.block_data.get_block_data(0, {&page, 1}, {reinterpret_cast<u8*>(&record), sizeof record}),
            GXV_OK);
  EXPECT_EQ(std::pair(record.grid.row_key, record.grid.selected_row), std::pair(200 << 16, 300u << 16));
}

TEST_F(WhitePoint, CorrectsEachPartOfThePanelByItsTemperature) {
  auto record = std::make_unique<TempComp2DRecord>();
  *record = {
      .version = 1, .parts = kHasTable | kHasTemperatures | kHasAxes, .range = {0, 64 * kDegree}, .count = 2};
  record->entries[0] = {0, {kOne, kOne, kOne}};
  record->entries[1] = {64 * kDegree, {0, 0, 0}};
  for (u32 i = 0; i < TempComp2DRecord::kCellBoundaryCount; ++i) {
    record->columns[i] = 20 * (i + 1);
    record->rows[i] = 10 * (i + 1);
  }
  for (auto& row : record->temperatures) std::ranges::fill(row, 20 * kDegree);
  record->temperatures[2][3] = 30 * kDegree;
  EXPECT_EQ(pipe.properties.set(Id::enable2DTemperatureCorrection, true), GXV_OK);
  EXPECT_EQ(set(1, *record), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0xDu);
  EXPECT_EQ(at(kTemperatureGain), 0u);
  EXPECT_EQ(at(kColumns + 4 * 16), 340u);
  EXPECT_EQ(at(kColumnSteps), 0x10'0000u / 20);
  EXPECT_EQ(at(kCells + 4 * (2 * 18 + 3)), 120u);
  EXPECT_EQ(at(kCells + 4 * (3 * 18 + 2)), 80u);
}

TEST_F(WhitePoint, CorrectsTheColourOfTheBacklight) {
  constexpr u32 kTable[] = {1, 0, kOne, kOne, kOne, 500 << 16, kOne, kOne / 4, kOne};
  const auto* const bytes = reinterpret_cast<const u8*>(kTable);
  pipe.product["display-backlight-compensation-v1"] = {bytes, bytes + sizeof kTable};
  EXPECT_TRUE(compensation.backlight.load());
  compensation.backlight.update(250 << 16);
  frame();
  EXPECT_EQ(at(kControl), 0x15u);
  EXPECT_NEAR(at(kBacklightGain), 0x1FF, 1);
  EXPECT_NEAR(at(kBacklightLut + 4 * (17 + 8)), 0x8'0000 * 5 / 8, 8);
}

TEST_F(WhitePoint, CorrectsUnevenColoursAcrossThePanel) {
  auto record = std::make_unique<UniformityRecord>();
  *record = {.version = 1, .is_enabled = 1, .values = {0, 0x1000}};
  for (u32 i = 0; i < UniformityRecord::kCellBoundaryCount; ++i) {
    record->columns[i] = 20 * (i + 1);
    record->rows[i] = 10 * (i + 1);
  }
  record->grid[1][2][3] = 3u << 27;  // a factor of 1.5
  EXPECT_EQ(set(19, *record), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0u);
  EXPECT_EQ(pipe.properties.set(Id::uniformity2D, true), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0x21u);
  EXPECT_EQ(at(kPlanes + 0x510 + 4 * (2 * 18 + 3)), 0xC'0000u);
  EXPECT_EQ(at(0x78414), 0x10'0000u);  // 2^32 / 0x1000, where 0x1000 is the distance between the two `values`

  // While the correction is disabled, the host reads no grid.
  EXPECT_EQ(set(19, UniformityRecord{.version = 1}), GXV_OK);
  const std::span bytes(reinterpret_cast<u8*>(record.get()), sizeof *record);
  EXPECT_EQ(pipe.block_data.get_block_data(19, {}, bytes), GXV_OK);
  EXPECT_EQ(record->values[1], 0x1000u);
  EXPECT_EQ(record->grid[1][2][3], 0u);

  // If the host sends a finer grid than the hardware supports, the correction is switched off.
  constexpr u32 kFine = 19;
  UniformityCompensator::Grid fine{.size = kFine};
  for (auto& plane : fine.planes) plane.resize(kFine * kFine);
  for (u32 i = 1; i < kFine; ++i) {
    fine.columns.bounds.push_back(20 * i);
    fine.rows.bounds.push_back(10 * i);
  }
  EXPECT_EQ(compensation.uniformity.set(true, fine), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 0u);
}

// The host may send the steps with which the hardware interpolates between the points of the grid, except for those of
// the last column and row.
TEST_F(WhitePoint, CorrectsUnevenColoursUpToTheEdgesOfThePanel) {
  using Record = UniformityGridRecord;
  constexpr u32 kSize = 18, kLast = kSize - 2, kColumnStep = 0x10'0000 / 20, kRowStep = 0x10'0000 / 10;
  Record record{.version = Record::kVersion, .flags = Record::kEnabled | Record::kHasAxes, .size = kSize};
  for (u32 i = 0; i <= kLast; ++i) {
    record.columns[i] = record.column_axis.bounds[i] = 20 * (i + 1);
    record.rows[i] = record.row_axis.bounds[i] = 10 * (i + 1);
  }
  std::ranges::fill_n(record.column_axis.steps, kLast, kColumnStep);
  std::ranges::fill_n(record.row_axis.steps, kLast, kRowStep);
  std::vector<u8> grid(3 * kSize * kSize * sizeof(u32));
  EXPECT_EQ(compensation.uniformity.set_record(reinterpret_cast<UniformityRecord&>(record), {}, grid),
            GXV_OK);
  EXPECT_EQ(pipe.properties.set(Id::uniformity2D, true), GXV_OK);
  frame();
  EXPECT_EQ(at(0x78384 + 4 * kLast), kColumnStep);
  EXPECT_EQ(at(0x783C8 + 4 * kLast), kRowStep);
}
}  // namespace
