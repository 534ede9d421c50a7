#include "display/blocks/colour/prc.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

bool gxv_get_boot_arg(const char*, void*, u32) { return false; }

namespace {
constexpr u32 kControl = 0x7C004, kPolarityPattern = 0x7C010, kPair = 0x7C110, kSelectors = 0x7C114,
              kLimits = 0x7C11C;
constexpr u32 kEncoding = 0x7D000, kHighSet0 = 0x7E38C, kLowSet0 = 0x7EFBC, kLowSet1 = 0x7F5D4,
              kTableY = 0x7FEF8;

struct PanelEncoder : testing::Test {
  PanelEncoder() {
    block.did_boot();
    block.did_power_on();
    block.did_program_static();
    frame();
  }
  void frame(bool is_passthrough = false) { EXPECT_EQ(block.program_frame({}, is_passthrough), GXV_OK); }
  u32 at(u32 offset) { return static_cast<u32>(pipe.registers.get(offset)); }
  template <typename Record>
  GXVStatus get(u32 type, Record& record, std::vector<u64> indices = {}) {
    return pipe.block_data.get_block_data(type, indices, {reinterpret_cast<u8*>(&record), sizeof record});
  }
  template <typename Record>
  GXVStatus set(u32 type, const Record& record, std::vector<u64> indices = {}) {
    return pipe.block_data.set_block_data(type, indices,
                                          {reinterpret_cast<const u8*>(&record), sizeof record});
  }

  NativePipe pipe;
  GXV::UPBlock_PRC_v2 block{pipe};
};

TEST_F(PanelEncoder, EncodesLightForThePanel) {
  EXPECT_EQ(at(kControl), 9u);
  const struct {
    u32 entry;
    double light;
  } cases[] = {{0, 0}, {128, 0x1p-11}, {320, 0x1p-8}, {577, 0x1p-4 * 65 / 64}, {831, 0.5 + 63.0 / 128}};
  for (const u32 channel : {0u, 2u})
    for (const auto& [entry, light] : cases) {
      const u32 word = at(kEncoding + 4 * (channel * 416 + entry / 2));
      EXPECT_NEAR(word >> 16 * (entry % 2) & 0xFFFF, srgb_encode(light) * 0x4000, 1) << entry;
    }
  EXPECT_EQ(at(kEncoding + 4 * 1250), 0x4000u);
}

TEST_F(PanelEncoder, UsesTheTransferCurveSpecifiedForThePicture) {
  constexpr u32 kHalf = kEncoding + 4 * 384;
  const CurveParams square{.type = 1, .g = 2};
  DisplayColorState state{.is_active = true, .output = {.params = &square}};
  block.set_reference(&state);
  const auto expect = [&](u32 control, double half) {
    block.reference_changed();
    frame();
    EXPECT_EQ(at(kControl), control);
    EXPECT_NEAR(at(kHalf) & 0xFFFF, half * 0x4000, 1);
  };
  expect(9, 0.25);
  state.has_no_panel_stages = true;
  expect(0, 0.25);
  state.is_active = false;
  expect(9, srgb_encode(0.5));
}

TEST_F(PanelEncoder, WritesOnlyTheControlRegisterWhileBypassed) {
  pipe.registers.logs = true;
  frame();
  EXPECT_TRUE(pipe.registers.writes.empty());
  frame(true);
  EXPECT_EQ(at(kControl), 8u);
  frame();
  EXPECT_EQ(at(kControl), 9u);
  EXPECT_EQ(pipe.registers.writes.size(), 2u);
}

TEST_F(PanelEncoder, HostCanAccessEachTableOfThePanel) {
  PrcCurves curves{};
  EXPECT_EQ(get(2, curves, {1, 0, 1}), GXV_OK);
  for (u32 i = 0; i < kPanelCurveEntryCount; ++i) ASSERT_EQ(curves.curves[2][i], 64 * i);
  curves.curves[1][5] = 0x1234;
  curves.curves[1][256] = 0x7FFF;
  EXPECT_EQ(set(2, curves, {1, 0, 1}), GXV_OK);
  EXPECT_EQ(pipe.requested_frames, 1);
  frame();
  // Each polarity has 192 words for its curves, 64 for each colour. Entry 5 of a curve is in its second word. The last
  // entries of all curves follow at word 384, three for each polarity.
  constexpr u32 kWord = 4 * (192 + 64 + 1), kLastEntry = 4 * (384 + 3 + 1);
  EXPECT_EQ(at(kHighSet0 + kWord) >> 8 & 0xFF, 0x12u);
  EXPECT_EQ(at(kLowSet0 + kWord) >> 8 & 0xFF, 0x34u);
  EXPECT_EQ(at(kLowSet1 + kWord) >> 8 & 0xFF, 5 * 64 & 0xFFu);
  EXPECT_EQ(at(kHighSet0 + kLastEntry), 0x7Fu);
  PrcCurves back{};
  EXPECT_EQ(get(2, back, {1, 0, 1}), GXV_OK);
  EXPECT_EQ(back.curves, curves.curves);

  curves.version = 1;
  EXPECT_EQ(set(2, curves, {1, 0, 1}), GXV_INVALID);
  EXPECT_EQ(get(2, curves, {1, 0, 2}), GXV_INVALID);
  EXPECT_EQ(get(2, curves, {1, 0, 1, 0}), GXV_INVALID);
  EXPECT_EQ(get(2, curves, {0, 0, 0, 0, 1}), GXV_UNSUPPORTED);
  block.set_normal_mode(true);
  EXPECT_EQ(get(2, curves, {1, 0, 1}), GXV_ERROR);
}

TEST_F(PanelEncoder, AppliesOnlyTheSettingsSelectedByTheHost) {
  PrcSettings settings{
      .version = 2, .parts = PrcSettings::kPolarityPattern | PrcSettings::kTableY, .a = 0x13, .b = 4};
  settings.polarity_pattern[9][0] = settings.polarity_pattern[9][2] = 1;
  settings.selectors[0] = 3;  // must not be applied, because the record does not select this part
  settings.y[32] = 7;
  EXPECT_EQ(set(3, settings), GXV_OK);
  GXV::ActiveRegion region{.request = *make<GXV::SwapRequest>(), .requested = {}};
  EXPECT_FALSE(block.is_ready(region));
  frame();
  EXPECT_TRUE(block.is_ready(region));
  EXPECT_EQ(at(kPolarityPattern + 4 * 9), 5u);
  EXPECT_EQ(at(kPair), 0x43u);
  EXPECT_EQ(at(kSelectors), 0u);
  EXPECT_EQ(at(kTableY + 4 * 32), 7u);

  settings = {.version = 2,
              .parts = PrcSettings::kSelectors | PrcSettings::kUnknownRegister7C11C,
              .h = 2,
              .g = 0x101};
  settings.selectors[1] = 2;
  EXPECT_EQ(set(3, settings), GXV_OK);
  frame();
  EXPECT_EQ(at(kSelectors), 8u);
  EXPECT_EQ(at(kLimits), 0x201u);
  settings = {};
  EXPECT_EQ(get(3, settings), GXV_OK);
  EXPECT_EQ(settings.parts, PrcSettings::kAll);
  EXPECT_EQ(settings.polarity_pattern[9][2], 1);
  EXPECT_EQ(settings.y[32], 7);
}

TEST_F(PanelEncoder, AllowsPartialUpdatesAfterApplyingNewSettings) {
  const GXV::SwapRequest request;
  GXV::ActiveRegion region{.request = request, .requested = {}};
  PrcSettings settings{
      .version = 2, .parts = PrcSettings::kMode | PrcSettings::kUnknownRegister7C118, .mode = 0, .value = 5};
  EXPECT_EQ(set(3, settings), GXV_OK);
  frame();
  EXPECT_TRUE(block.is_ready(region));
  EXPECT_EQ(at(kControl), 8u);
  settings = {.version = 2, .parts = PrcSettings::kMode, .mode = 1};
  EXPECT_EQ(set(3, settings), GXV_OK);
  frame();
  EXPECT_EQ(at(kControl), 9u);
  EXPECT_EQ(at(0x7C118), 5u);
}

TEST(PanelEncoderStart, ClearsUnusedBitsInTheBootLoadersSettings) {
  constexpr struct {
    u32 offset, used;
  } kRegisters[] = {{kPair, 0xFF}, {kSelectors, 0x3F}, {0x7C118, 0xFF}, {kLimits, 0xFFFF}};
  NativePipe pipe;
  for (const auto& each : kRegisters) pipe.registers.set(each.offset, ~0u);
  GXV::UPBlock_PRC_v2 block{pipe};
  EXPECT_TRUE(block.did_boot() && block.did_power_on());
  EXPECT_EQ(block.program_frame({}, false), GXV_OK);
  for (const auto& [offset, used] : kRegisters) EXPECT_EQ(pipe.registers.get(offset), used) << offset;
}

TEST_F(PanelEncoder, RestoresEverythingAfterPowerOff) {
  pipe.registers.set(kTableY, 6);  // written by the boot loader
  block.did_stop();
  EXPECT_EQ(at(kControl), 8u);
  block.will_power_off();
  pipe.registers.clear();
  block.did_power_on();
  block.did_program_static();
  EXPECT_NE(at(kEncoding + 4 * 400), 0u);
  frame();
  EXPECT_EQ(at(kControl), 9u);
  EXPECT_EQ(at(kHighSet0 + 4 * 63), 0x3F3F'3F3Fu);
  EXPECT_EQ(at(kTableY), 6u);
}

TEST_F(PanelEncoder, KeepsTheBootLoadersTablesWhileItIsDisabled) {
  pipe.registers.set(kTableY, 6);
  const auto enable = [&](u8 on) {
    EXPECT_EQ(set(3, PrcSettings{.version = 2, .parts = PrcSettings::kMode, .mode = on}), GXV_OK);
    frame();
  };
  enable(false);
  block.did_stop();
  block.will_power_off();
  pipe.registers.clear();
  block.did_power_on();
  enable(true);
  EXPECT_EQ(at(kTableY), 6u);
}
}  // namespace
