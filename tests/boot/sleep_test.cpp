#include <gtest/gtest.h>

#include "kernel/core/translation.h"
#include "tests/boot/machine.h"

namespace {

struct Sleeper : Machine {
  explicit Sleeper(Sleep how, u32 core_type = chip::kCoreType)
      : Machine("sleep", chip::kRamAddress, static_cast<u64>(how), core_type) {
    load();
    run();
  }

  // Lets the image sleep once; an interrupt wakes it a millisecond later.
  void sleep() {
    chip.probe.words.clear();
    ASSERT_TRUE(run_until(kGoing));
    chip.core.run_for(soc::kMillisecond);
    EXPECT_TRUE(reported(kReturned).empty());
  }
  void expect_return(u64 value) {
    ASSERT_TRUE(run_until(kReturned));
    EXPECT_EQ(reported(kReturned), std::vector{value});
    EXPECT_EQ(reported(kPreserved), std::vector<u64>{1});
  }
};

TEST(Sleep, APoweredDownCoreResumesFromItsSavedState) {
  Sleeper machine(Sleep::powered_down);
  for (u64 times = 1; times <= 3; ++times) {
    machine.sleep();
    EXPECT_EQ(machine.at("_arm_hibernate_count"), times);
    machine.run();
    machine.expect_return(0);
    EXPECT_EQ(machine.at("_arm_resume_count"), times);
    EXPECT_EQ(machine.at("_arm_resume_flag"), KSQ_RESUME_SPENT);
  }
}

TEST(Sleep, ASavedStateIsUsedOnlyOnce) {
  Sleeper machine(Sleep::powered_down);
  machine.sleep();
  machine.run();
  machine.expect_return(0);
  machine.run();  // powers up again before the image has saved a new state
  EXPECT_FALSE(machine.run_until(kReturned));
}

TEST(Sleep, ReportsWhetherTheCoreLostItsRegisters) {
  Sleeper machine(Sleep::waiting);
  for (const bool loses_state : {false, true, true, false}) {
    machine.chip.core.on_wait = [=] {
      return loses_state ? soc::SleepMode::power_gated : soc::SleepMode::retention;
    };
    machine.sleep();
    machine.chip.core.set_irq(true);
    machine.expect_return(loses_state);
    machine.chip.core.set_irq(false);
  }
}

TEST(Sleep, ACoreThatLostItsStateRestoresItsSettings) {
  Sleeper machine(Sleep::waiting, 10);
  machine.chip.core.on_wait = [] { return soc::SleepMode::power_gated; };
  machine.sleep();
  machine.chip.core.set_irq(true);
  machine.expect_return(true);
  EXPECT_EQ(machine.chip.core.system_register(0, 15, 0, 0), 0xCu);
  EXPECT_EQ(machine.chip.core.system_register(0, 15, 0, 1), 1u);
}

}  // namespace
