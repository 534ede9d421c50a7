#include "display/blocks/dither.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
constexpr u32 kPhases = 0x80000, kControl = 0x80004, kModeB = 0x80014, kRestartSeed = 0x825B4,
              kPeriod = 0x8247C, kSeed = 0x82480;

struct DitherTest : testing::Test {
  DitherTest() {
    pipe.width = 396;
    pipe.height = 484;
    for (const u32 unit : {0, 0x1000}) {
      pipe.registers.set(kPeriod + unit, 24);
      pipe.registers.set(kSeed + unit, 1);
    }
    pipe.registers.set(kControl, 0x100);
    block.did_boot();
    block.did_power_on();
  }
  NativePipe pipe;
  GXV::UPBlock_Dither_v3 block{pipe};
};

TEST(DitherSequence, AgreesWithASimpleImplementation) {
  const auto table = GXV::DitherSequence::table(1, 24, 8, 40);
  ASSERT_EQ(table.size(), 2u);
  u32 s = 1;
  for (int i = 0; i < 2; ++i) s = (__builtin_parity(s & 0x1'1145)) << 18 | s >> 1;
  EXPECT_EQ(table[0].sequence, 1u);
  EXPECT_EQ(table[1].sequence, s);
  EXPECT_EQ(table[1].value, s % 24);
}

TEST_F(DitherTest, HostCanDisableDithering) {
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kControl), 0x103u);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::enableDither, false), GXV_OK);
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kControl), 0x102u);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::enableDither, true), GXV_OK);
  ASSERT_EQ(block.program_frame({}, true), GXV_OK);  // the picture passes the block unchanged
  EXPECT_EQ(pipe.registers.get(kControl), 0x102u);
}

TEST_F(DitherTest, RestoresAllRegistersAfterPowerOff) {
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  block.will_power_off();
  for (const u32 offset : {kPeriod, kSeed, kControl}) pipe.registers.set(offset, 0);
  block.did_power_on();
  block.set_size(100, 200);
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kPeriod), 24u);
  EXPECT_EQ(pipe.registers.get(0x8000C), 200u << 16 | 100);
}

TEST_F(DitherTest, PartialUpdatesUseTheStoredStateForTheirFirstLine) {
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  const auto request = make<GXV::SwapRequest>();
  GXV::ActiveRegion region{*request, {}, {}, {0, 37, 10, 10}, {}};
  ASSERT_EQ(block.program_active_region(region), GXV_OK);
  const auto state = GXV::DitherSequence::table(1, 24, 396, 484)[9];
  EXPECT_EQ(pipe.registers.get(kRestartSeed), state.sequence);
  EXPECT_EQ(pipe.registers.get(kPhases), u32{state.phase} << 5 | state.phase)
      << "both units have the same settings";
}

TEST(Dither, ReadsTheColourDepthOfThePanel) {
  for (const auto& [width, depth] : {std::pair{0u, 14u}, {2, 12}, {4, 10}, {6, 8}, {1, 0}}) {
    NativePipe other;
    GXV::UPBlock_Dither_v3 same(other);
    other.registers.set(kModeB, width);
    same.did_boot();
    EXPECT_EQ(same.read_out_depth(), depth);
  }
}
}  // namespace
