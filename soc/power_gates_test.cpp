// needs: soc/power_gates.cpp
#include "soc/power_gates.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"

TEST(PowerGates, DomainNeedsItsWholeRampTimeAfterEachStart) {
  NativeChip chip;
  soc::PowerGates gates(chip, {{.gate = 1, .powered = 1}});
  gates.write(0, 4, 1);
  chip.run_for(15 * soc::kMicrosecond);
  gates.write(0, 4, 0);
  gates.write(0, 4, 1);
  chip.run_for(15 * soc::kMicrosecond);
  EXPECT_EQ(gates.powered.get(0), 0u);
  chip.run_for(15 * soc::kMicrosecond);
  EXPECT_EQ(gates.powered.get(0), 1u);
}
