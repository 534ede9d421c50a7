#include "soc/neural/platform.h"

#include <gtest/gtest.h>

namespace {
constexpr u64 kScratch = 0x50, kInbound = 0x8000, kOutbound = 0xC000;

TEST(NeuralPlatform, HostAndFirmwareShareScratchRegistersAndDoorbells) {
  bool interrupted = false;
  soc::InterruptController interrupts;
  interrupts.irq = [&](bool level) { interrupted = level; };
  interrupts.write(0xA80, 4, 1 << 17);  // unmasks the line of the doorbells
  soc::NeuralPlatform platform(interrupts);

  platform.set_scratch(7, 5);
  EXPECT_EQ(platform.read(kScratch + 28, 4), 5u);
  platform.write(kScratch + 4, 4, 6);
  EXPECT_EQ(platform.scratch(1), 6u);

  platform.ring(0);
  platform.ring(3);
  EXPECT_EQ(platform.read(kInbound, 4), 9u);
  platform.write(kInbound, 4, 1);
  EXPECT_TRUE(interrupted);
  platform.write(kInbound, 4, 8);
  EXPECT_FALSE(interrupted);

  u32 rung = 0;
  platform.on_doorbells = [&](u32 doorbells) { rung = doorbells; };
  platform.write(kOutbound, 4, 0x20);
  EXPECT_EQ(rung, 0x20u);
}
}  // namespace
