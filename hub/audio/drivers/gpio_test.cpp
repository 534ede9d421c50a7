#include "hub/audio/drivers/gpio.h"

#include <gtest/gtest.h>

#include "hub/framework/devices.h"

constinit PinController pins({}, {});
void HMX_log_line(u32, const char*, u32, const char*, ...) {}

namespace {
TEST(Gpio, ConvertsDriverModesToPinConfigurations) {
  constexpr struct {
    u32 mode, expected;
  } kModes[] = {{0x08, 7},
                {0x0B, 0x0B},
                {0x0C, 0x0C},
                {10, 9},
                {1, 0},
                {13, 0},
                {0x20B, 0x10B},
                {0x10B, 0x0B},
                {0x400, 0x200},
                {0x800, 0x600},
                {0xC00, 0x400},
                {0x2000, 0x2000},
                {0x4000, 0x1000},
                {0x6000, 0x3000},
                {0x7'8000, 0xF'0000},
                {0x8'0000, 0x10'0000},
                {0x10'0000, 0x20'0000}};
  for (const auto& [mode, expected] : kModes)
    EXPECT_EQ(get_ksq_gpio_cfg_mask(mode), expected) << std::hex << mode;
}
}  // namespace
