#include "display/blocks/swmpr.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
TEST(PanelSettings, FollowBrightnessAndTemperature) {
  NativePipe pipe;
  GXV::UPBlock_SWMPR block(pipe);
  const DBSRRecord record{.version = 1, .pairs = {{0, 100}, {1000, 300}}, .count = 2};
  EXPECT_EQ(block.dbsr_compensator().set_record(record), GXV_OK);
  const auto told = [&] {
    return std::array{pipe.registers.get(0x20'8034), pipe.registers.get(0x20'8038),
                      pipe.registers.get(0x20'803C)};
  };
  block.set_brightness(500, false);
  EXPECT_EQ(told(), (std::array<u64, 3>{0, 0, 0}));
  block.activate();
  EXPECT_EQ(told(), (std::array<u64, 3>{500, 200, 0}));
  constexpr struct {
    s32 temperature;
    u32 word;
  } kTemperatures[] = {{-3 << 15, 0x82}, {200 << 16, 0x7F}, {25 << 16, 25}};
  for (const auto& [temperature, word] : kTemperatures) {
    block.set_temperature(temperature);
    EXPECT_EQ(told()[2], word);
  }
  block.set_brightness(250, false);
  EXPECT_EQ(told()[1], 150u);
}

TEST(PanelSettings, KeepTheirTableIfANewOneIsInvalid) {
  NativePipe pipe;
  DBSRCompensator compensator(pipe);
  DBSRRecord record{.version = 2, .pairs = {{0, 100}, {1000, 300}}, .count = 2};
  EXPECT_NE(compensator.set_record(record), GXV_OK);
  record.version = 1;
  for (const u16 count : {21, 0}) {
    record.count = count;
    EXPECT_EQ(compensator.set_record(record), GXV_OK);
    EXPECT_EQ(compensator.value(), 236);
  }
}

// The factory's table contains a number from 1 to 4 for each brightness. The numbers stand for the panel's voltages
// `dbv-vph`, `dbv-vpm`, `dbv-vpl` and `dbv-vpdig`.
TEST(PanelSettings, SelectTheVoltageByBrightness) {
  NativePipe pipe;
  DBVVPCompensator voltage(pipe);
  const auto at = [&](u16 code, bool is_dimmed_digitally = false) {
    voltage.set_code(code, is_dimmed_digitally);
    return voltage.value();
  };
  voltage.load();
  EXPECT_EQ((std::array<int, 2>{at(0), at(1023)}), (std::array{17, 10}));
  const u32 levels[] = {1, 0, 3, 1000, 1};
  const auto* const bytes = reinterpret_cast<const u8*>(levels);
  pipe.provider = {{"dbv-vp-lut", {bytes, bytes + sizeof levels}},
                   {"dbv-vph", {40}},
                   {"dbv-vpm", {30}},
                   {"dbv-vpl", {20}},
                   {"dbv-vpdig", {5}}};
  voltage.load();
  EXPECT_EQ((std::array<int, 2>{at(0), at(500)}), (std::array{20, 30}));
  EXPECT_EQ(at(500, true), 5);

  // A table has room for 20 levels.
  for (const u32 pairs : {20, 21}) {
    std::vector<u32> words{1};
    for (u32 i = 0; i < pairs; ++i) words.insert(words.end(), {i, 2});
    const auto* const table = reinterpret_cast<const u8*>(words.data());
    pipe.provider["dbv-vp-lut"] = {table, table + words.size() * sizeof(u32)};
    voltage.load();
    EXPECT_EQ(at(0), pairs == 20 ? 30 : 17);
  }
}
}  // namespace
