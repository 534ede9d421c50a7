#include <gtest/gtest.h>

#include "chip/probe.h"
#include "tests/boot/machine.h"

namespace {

// A device that requests an interrupt until the handler writes to it.
class Interrupter : public soc::Device {
 public:
  explicit Interrupter(soc::Chip& chip) : chip_(chip) {
    chip.core.add_device(chip::kProbeAddress + kHandler, 8, *this);
  }

  void raise() { chip_.interrupts.set_interrupt_line(kLine, true); }
  u64 read(u64, int) override { return 0; }
  void write(u64, int, u64 survived_exception) override {
    EXPECT_EQ(survived_exception, 1u) << "the handler handles an exception of its own";
    chip_.interrupts.set_interrupt_line(kLine, false);
  }

 private:
  soc::Chip& chip_;
};

struct Interrupted : Machine {
  Interrupted() : Machine("interrupts") {
    load();
    run();
    EXPECT_TRUE(run_until(kPreserved));
  }

  // Triggers the event `delay` instructions after the thread has filled its registers, and checks that they survive.
  // Returns the time until the thread has checked them.
  soc::Time disturb(soc::Time delay, const std::function<void()>& event) {
    EXPECT_TRUE(run_until_next(kGoing));
    const soc::Time start = chip.core.now();
    chip.core.schedule_after(delay, event);
    EXPECT_TRUE(run_until_next(kPreserved));
    EXPECT_EQ(reported(kPreserved), std::vector<u64>{1}) << "after " << delay << " instructions";
    return chip.core.now() - start;
  }
  testing::AssertionResult run_until_next(Word what) {
    chip.probe.words.clear();
    return run_until(what);
  }

  Interrupter interrupter{chip};
};

constexpr soc::Time kInstructions = 40;

TEST(Interrupts, CanSwitchThreadsAtAnyInstruction) {
  Interrupted machine;
  for (soc::Time delay = 0; delay < kInstructions; ++delay) {
    machine.disturb(delay, [&] { machine.interrupter.raise(); });
    EXPECT_EQ(machine.reported(kWokenByRegisterRead), std::vector<u64>{1}) << "the higher thread runs first";
  }
}

TEST(Interrupts, FastInterruptsPreserveAllRegisters) {
  Interrupted machine;
  const soc::Time undisturbed = machine.disturb(0, [] {});
  for (soc::Time delay = 0; delay < kInstructions; ++delay) {
    const soc::Time disturbed = machine.disturb(delay, [&] {
      machine.chip.core.set_fiq(true);
      machine.chip.core.schedule_after(10, [&] { machine.chip.core.set_fiq(false); });
    });
    EXPECT_GT(disturbed, undisturbed + 50) << "it was not interrupted";
  }
}

}  // namespace
