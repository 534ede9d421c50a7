#include "display/dsi/register_images.h"

#include <gtest/gtest.h>

#include "display/dsi/built_in_settings.h"
#include "kernel/native/stopped.h"

namespace {
TEST(DsiRegisters, MatchTheBuiltInPanel) {
  EXPECT_EQ(lane_rate(kPanelLinkSettings), 906'000'000u);
  const DsiRegisters registers = make_registers(kSmallPanelTiming, kPanelLinkSettings, {});
  const struct {
    u32 offset, value;
  } host[] = {{0x08, 0x106},       {0x10, 5},           {0x2C, 0x1D},   {0x38, 0x0100'BF03},
              {0x3C, 352},         {0x48, 38},          {0x4C, 38},     {0x50, 2265},
              {0x54, 1},           {0x58, 1},           {0x5C, 42},     {0x60, 430},
              {0x64, 352},         {0x80, 25},          {0x8C, 25},     {0x94, 2},
              {0x98, 0x003A'0073}, {0x9C, 0x0023'00CE}, {0xA4, 0x2800}, {0xE0, 0x10001},
              {0xE8, 0x01E0'0001}, {0xEC, 0x101},       {0xF4, 4530},   {0x114, 1}},
    phy[] = {{0x08, 0}, {0x0C, 5}, {0x28, 5}, {0x34, 0x290}, {0x38, 0x970}, {0x54, 0x0804'000F}};
  for (const auto& [offset, value] : host) EXPECT_EQ(registers.host[offset], value) << std::hex << offset;
  for (const auto& [offset, value] : phy) EXPECT_EQ(registers.phy[offset], value) << std::hex << offset;
}

TEST(DsiRegisters, KeepUnrelatedBits) {
  DsiRegisters now;
  now.host[0xD0] = 7;
  now.host[kDsiClockLane] = 1;
  now.phy[kPhyStartControl] = 0xFFFF'FFFF;
  const DsiRegisters registers = make_registers(kSmallPanelTiming, kPanelLinkSettings, now);
  EXPECT_EQ(registers.host[0xD0], 7u);
  EXPECT_EQ(registers.host[kDsiClockLane], 3u);
  EXPECT_EQ(registers.phy[kPhyStartControl], 0xFFFF'F69F);
}

TEST(DsiRegisters, EncodeTheColourDepth) {
  for (const auto& [depth, coding] : {std::pair{16u, 0u}, {18, 3}, {24, 5}, {30, 9}}) {
    DisplayTiming timing = kSmallPanelTiming;
    timing.bits_per_pixel = depth;
    EXPECT_EQ(make_registers(timing, kPanelLinkSettings, {}).host[kDsiPixelFormat], coding);
  }
  DisplayTiming timing = kSmallPanelTiming;
  timing.bits_per_pixel = 20;
  EXPECT_THROW(make_registers(timing, kPanelLinkSettings, {}), Stopped);
}
}  // namespace
