#include <gtest/gtest.h>

#include "kernel/status.h"
#include "soc/hub/board.h"
#include "tests/buses/words.h"
#include "tests/machine.h"

namespace {
struct Temperature : testing::Test, ProbedMachine {
  Temperature() : ProbedMachine("tests/buses/temperature"), board(chip) {
    load();
    run();
  }
  // Returns the next temperature in the sensor's unit of 1/128 degree Celsius, or 0x7FFF if there is none.
  s16 next_temperature() {
    const std::size_t before = reported(kTemperature).size();
    chip.core.run_for(2 * soc::kSecond, [&] { return reported(kTemperature).size() > before; });
    return reported(kTemperature).size() > before ? static_cast<s16>(reported(kTemperature).back()) : 0x7FFF;
  }
  soc::HubBoard board;
};

TEST_F(Temperature, IsReadThroughSequencerAndBus) {
  EXPECT_EQ(next_temperature(), 25 * 128);
  EXPECT_EQ(reported(kIdentity), (std::vector<u64>{0x117}));
  for (const double celsius : {-10.5, 36.6015625}) {
    board.environment.package_temperature.temperature = celsius;
    EXPECT_EQ(next_temperature(), celsius * 128);
  }
}

TEST_F(Temperature, IsMissingWhileTheSensorHasNoPower) {
  next_temperature();
  board.environment.package_temperature.answers = false;
  EXPECT_EQ(next_temperature(), 0x7FFF);
  EXPECT_EQ(reported(kStatus).back(), KSQ_ST_NOT_FOUND);
  board.environment.package_temperature.answers = true;
  EXPECT_EQ(next_temperature(), 25 * 128);
}

TEST_F(Temperature, AReadingTakesOnlyBusTimeAndFewInstructions) {
  ASSERT_TRUE(run_until(kStart));
  const soc::Time started = chip.core.now(), busy = chip.core.busy();
  ASSERT_TRUE(run_until(kResult));
  constexpr soc::Time kBus = (5 * 9 + 3) * soc::kSecond / 400'000;  // five bytes, two starts and a stop
  EXPECT_GE(chip.core.now() - started, kBus);
  EXPECT_LE(chip.core.now() - started, kBus + 5 * soc::kMicrosecond);
  EXPECT_LE(chip.core.busy() - busy, 1000u);
}
}  // namespace
