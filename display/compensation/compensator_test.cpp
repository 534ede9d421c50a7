#include "display/compensation/compensator.h"

#include <gtest/gtest.h>

#include "display/compensation/temperature_1d.h"
#include "display/compensation/temperature_2d.h"
#include "display/native/pipe.h"

namespace {
constexpr u32 kOne = 0x1'0000;

// Returns a table in the format of version 3, with rows for the brightness values 100 and 200 and columns for two
// temperatures. The gains depend only on the row.
std::vector<u8> table_with_rows() {
  constexpr u32 kFirst = 100, kSecond = 200, kUnit = 1u << 30;
  const u32 words[] = {3,     0,     99,    kOne,  0,     0,       0,     2, 2,     0,     1, kFirst, kUnit,
                       kUnit, kUnit, kUnit, kUnit, kUnit, kSecond, kUnit, 0, kUnit, kUnit, 0, kUnit};
  const auto* const bytes = reinterpret_cast<const u8*>(words);
  return {bytes, bytes + sizeof words};
}

// The factory's data may become available while the display is running.
TEST(TemperatureCompensator, UsesTheCurrentBrightnessWhenATableIsLoaded) {
  NativePipe pipe;
  GXV::MatrixHandler matrix{0};
  TemperatureCompensator1D compensator(pipe, matrix);
  compensator.update(200);
  pipe.product["display-temp-compensation"] = table_with_rows();
  ASSERT_TRUE(compensator.load());
  EXPECT_EQ(compensator.lookup_region(0), (ColourGains{kOne, 0, kOne}));

  struct : CompensatorClient {
    void reconfigure() override { ++updates; }
    void refresh() override {}
    u32 updates = 0;
  } hardware;
  compensator.attach(hardware);
  hardware.updates = 0;
  compensator.update(100);
  EXPECT_EQ(compensator.lookup_region(0), (ColourGains{kOne, kOne, kOne}));
  EXPECT_EQ(hardware.updates, 1u);
}

// The record has room for a single row. Its content must not depend on the brightness.
TEST(TemperatureCompensator, HostReadsTheFirstRowOfTheTableForPanelParts) {
  NativePipe pipe;
  pipe.product["display-temp-compensation"] = table_with_rows();
  GXV::MatrixHandler matrix{0};
  TemperatureCompensator2D compensator(pipe, matrix);
  ASSERT_TRUE(compensator.load());
  compensator.update(200);
  TempComp2DRecord record;
  EXPECT_EQ(compensator.get_record(record), GXV_OK);
  EXPECT_EQ(record.entries[0].gains, (ColourGains{kOne, kOne, kOne}));
}

// The factory's data may arrive after the temperatures, and the primary matrix may change at any time.
TEST(TemperatureCompensator, TemperaturesOfPanelPartsDoNotDependOnEarlierTables) {
  constexpr s32 kCold = -8 * 65536;
  NativePipe pipe;
  GXV::MatrixHandler matrix{0};
  TemperatureCompensator2D compensator(pipe, matrix);
  TempComp2DRecord temperatures{.version = 1, .parts = kHasTemperatures};
  for (auto& row : temperatures.temperatures) std::ranges::fill(row, kCold);
  temperatures.temperatures[5][5] = 2 * kCold;
  TempComp2DRecord table{
      .version = 1, .parts = kHasTable, .range = {4 * kCold, 0, 0, 0, kOne / 2}, .count = 2};
  table.entries[1].key = kOne;
  EXPECT_EQ(compensator.set_record(temperatures), GXV_OK);  // the default table has no temperatures below 0
  EXPECT_EQ(compensator.set_record(table), GXV_OK);
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(compensator.cell_temperature(0, 0), kCold);
    EXPECT_EQ(compensator.cell_temperature(5, 5), kCold * 3 / 2);  // the table halves the differences
    matrix.set({});
  }
}

TEST(TemperatureCompensator, UsesTheHostsTemperatureOnlyUntilThePanelsIsKnown) {
  struct : NativePipe {
    std::optional<s32> read_temperature() override { return 20 << 16; }
  } pipe;
  GXV::MatrixHandler matrix{0};
  TemperatureCompensator1D compensator(pipe, matrix);
  compensator.read_temperature();
  EXPECT_EQ(compensator.average_temperature(), 20 << 16);
  compensator.set_temperature(30 << 16);
  compensator.read_temperature();
  EXPECT_EQ(compensator.average_temperature(), 30 << 16);
}

// The factory's table may have more columns than a record of the host, so the host cannot replace a row of such a
// table.
TEST(TemperatureCompensator, RejectsHostRecordsThatCannotHoldAWholeTableRow) {
  constexpr u32 kColumns = CompensationTable::kMaxEntries + 1;
  std::vector<u32> words{3, 0, 99, kOne, 0, 0, 0, 2, kColumns};
  words.resize(words.size() + kColumns + 2 * (1 + 3 * kColumns));
  NativePipe pipe;
  const auto* const bytes = reinterpret_cast<const u8*>(words.data());
  pipe.product["display-temp-compensation"] = {bytes, bytes + words.size() * sizeof(u32)};
  GXV::MatrixHandler matrix{0};
  TemperatureCompensator1D compensator(pipe, matrix);
  ASSERT_TRUE(compensator.load());
  const u64 second = 1;
  const TempCompRecord record{.version = 3, .parts = kHasTable, .grid = {.count = kColumns}};
  EXPECT_EQ(compensator.set_record(record, {&second, 1}), GXV_INVALID);
}
}  // namespace
