#include "hub/sensors/pressure/bap482/heater.h"

#include <gtest/gtest.h>

TEST(PressureSensorHeater, AdjustsTheNumberOfResistorsToTheChipsTrimCode) {
  constexpr u32 kNone = 0;
  const struct {
    u32 requested;
    u32 target;
    u8 trim;
    u32 resistors;
  } cases[] = {
      {0, kNone, 0, 0},      {10, kNone, 0, 10},   {10, kNone, 8, 10},   {100, kNone, 0, 42},
      {255, kNone, 0, 0},    {255, 10'000, 0, 41}, {100, 10'000, 0, 41}, {1, 10'000, 8, 1},
      {10, 10'000, 8, 7},    {20, 10'000, 15, 19}, {255, 100'000, 8, 2}, {2, 1'000'000, 0, 0},
      {10, 10'000, 200, 10},
  };
  for (const auto& [requested, target, trim, resistors] : cases)
    EXPECT_EQ(heater_resistor_count(requested, target, heater_trim(trim)), resistors)
        << requested << " at " << target << ", trim " << int{trim};
}
