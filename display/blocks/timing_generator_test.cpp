#include "display/blocks/timing_generator.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/native/pipe.h"

bool gxv_boot_args_available() { return false; }

namespace {
constexpr u32 kActive = 0x4802C, kControl = 0x48024, kTe = 0x4882C, kTeStatus = 0x48830;

struct TimingGenerator : testing::Test {
  u32 at(u32 offset) const {
    return static_cast<u32>(pipe.registers.get(offset + VelkoRegisterStream::kImmediateWriteOffset));
  }
  NativePipe pipe;
  GXV::UPBlock_VFTG_v1 block{pipe};
};

// The timings that the hardware already uses have priority over those of the panel type, and these have priority over
// the configuration.
TEST(Timings, AreReadFromHardwareThatIsAlreadyRunning) {
  const struct {
    const char* name;
    const GXV::PanelType* panel;
    u32 running, configured, width;
  } cases[] = {{"running", &GXV::kPanelTypes[3], 1, 7, 300},
               {"panel", &GXV::kPanelTypes[4], 0, 7, 352},
               {"configuration", nullptr, 0, 7, 7}};
  for (const auto& [name, panel, running, configured, width] : cases) {
    SCOPED_TRACE(name);
    NativePipe other;
    GXV::UPBlock_VFTG_v1 generator(other);
    if (panel) generator.select_panel(*panel);
    other.registers.set(kTe, running);
    other.registers.set(kActive, 200 << 16 | 300);
    other.node["display-timing-info"] = {configured, 1, 1, 1, 9, 1, 1, 1};
    generator.did_boot();
    EXPECT_TRUE(generator.did_power_on());
    EXPECT_EQ(generator.timings().horizontal.active, width);
  }
  NativePipe none;
  GXV::UPBlock_VFTG_v1 generator(none);
  generator.did_boot();
  EXPECT_FALSE(generator.did_power_on());
}

TEST_F(TimingGenerator, EnablesTheTearingEffectSignalOnlyWhileRunning) {
  pipe.node["display-timing-info"] = {396, 8, 128, 8, 484, 8, 49, 1};
  block.did_boot();
  ASSERT_TRUE(block.did_power_on());
  EXPECT_TRUE(block.set_running(true));
  EXPECT_FALSE(block.set_running(true));
  EXPECT_EQ(at(kActive), 484u << 16 | 396);
  EXPECT_EQ(at(kTe), 0x111u);
  EXPECT_EQ(at(kControl) >> 29, 1u);
  pipe.registers.set(kTeStatus, 1);
  EXPECT_TRUE(block.set_running(false));
  EXPECT_EQ(at(kTe), 0u);
}

// The boot loader has started the panel. When it restarts without a loss of power, the hardware must apply the timings.
TEST_F(TimingGenerator, AppliesTheTimingsWhenARunningPanelRestarts) {
  constexpr u32 kAppliesTimings = 1 << 14;
  block.select_panel(GXV::kPanelTypes[3]);
  for (const u32 offset : {kTe, kTeStatus}) pipe.registers.set(offset, 1);
  block.did_boot();
  ASSERT_TRUE(block.did_power_on());
  EXPECT_TRUE(block.set_running(false));
  pipe.registers.logs = true;
  EXPECT_TRUE(block.set_running(true));
  EXPECT_TRUE(std::ranges::any_of(pipe.registers.writes, [](const auto& write) {
    return write.offset == kControl + VelkoRegisterStream::kImmediateWriteOffset &&
           write.value & kAppliesTimings;
  }));
}

// Only the first power-on sets up the panel's tearing-effect signal. Later ones must keep the host's settings.
TEST_F(TimingGenerator, KeepsTheHostsSettingsAfterPowerOff) {
  constexpr u32 kModes = 0x48028, kSoftware = 0x40;
  block.select_panel(GXV::kPanelTypes[3]);
  block.did_boot();
  ASSERT_TRUE(block.did_power_on());
  pipe.registers.set(kTeStatus, 1);
  block.program_now();
  EXPECT_EQ(at(kModes), 0u);  // not written yet
  block.set_component_order(0, 2, 9);
  block.set_mipi_mode(false);
  block.will_power_off();
  ASSERT_TRUE(block.did_power_on());
  EXPECT_TRUE(block.set_running(true));
  block.program_now();
  EXPECT_EQ(at(kModes), 0x3800u);
  EXPECT_EQ(at(kTe), 0x111u | kSoftware);
}

TEST_F(TimingGenerator, HorizontalOffsetReplacesBlankingWithVisibleColumns) {
  constexpr GXV::DisplayTimings kTimings{{100, 6, 50, 7}, {80, 8, 9, 1}, GXV::DisplayTimings::kLink};
  block.did_boot();
  block.set_h_offset(4);
  block.set_timings(kTimings);
  ASSERT_TRUE(block.did_power_on());
  EXPECT_TRUE(block.set_running(true));
  EXPECT_EQ(at(kActive), 80u << 16 | 104);
  EXPECT_EQ(at(0x48030), 9u << 16 | 46);
  EXPECT_EQ(at(0x48034), 1u << 16 | 7);
  EXPECT_EQ(at(0x48038), 8u << 16 | 6);
}

// The hardware must have applied the timings before its output is enabled.
TEST_F(TimingGenerator, SetsTheHardwareEnableBitForSecondaryDisplays) {
  pipe.system_type = GXV::kSecondaryDisplaySystem;
  block.select_panel(GXV::kPanelTypes[3]);
  block.did_boot();
  ASSERT_TRUE(block.did_power_on());
  pipe.registers.logs = true;
  EXPECT_TRUE(block.set_running(true));
  std::vector<u64> control_words;
  for (const auto& write : pipe.registers.writes)
    if (write.offset == kControl + VelkoRegisterStream::kImmediateWriteOffset)
      control_words.push_back(write.value);
  EXPECT_EQ(control_words, (std::vector<u64>{0x2002'C000, 0xA002'8000}));
}

TEST_F(TimingGenerator, PartialUpdatesKeepTheLengthOfTheLines) {
  block.select_panel(GXV::kPanelTypes[3]);
  block.did_boot();
  ASSERT_TRUE(block.did_power_on());
  pipe.registers.set(0x48030, 49 << 16 | 128);
  pipe.registers.set(0x48038, 8 << 16 | 8);
  const auto request = make<GXV::SwapRequest>();
  const GXV::ActiveRegion region{*request, {}, {102, 20, 90, 10}, {}, {100, 18, 96, 14}};
  ASSERT_EQ(block.program_active_region(region), GXV_OK);
  EXPECT_EQ(pipe.registers.get(0x48844), 49u << 16 | (128 + 200));
  EXPECT_EQ(pipe.registers.get(0x4884C), 8u << 16 | 108);
  EXPECT_EQ(pipe.registers.get(0x48864), 20u << 16 | 102);
}
}  // namespace
