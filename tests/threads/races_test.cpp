// Triggers a normal interrupt, a fast interrupt or a late bus error at every instruction of the operations that block
// and wake threads.
#include "tests/threads/races.h"

#include <gtest/gtest.h>

#include "chip/probe.h"
#include "tests/machine.h"

namespace {
using soc::Time;

enum class InterruptKind { interrupt, bus_error, fast_interrupt };

struct Window {
  Race race;
  Time first, last;  // when the interrupt comes, in instructions after the start of the round
  Time step = 1;
  InterruptKind kind = InterruptKind::interrupt;
};

class ThreadOperations : public testing::TestWithParam<Window>, private soc::Device {
 protected:
  ThreadOperations() {
    chip_.core.add_device(chip::kProbeAddress + kBegin, 24, *this);
    machine_.load();
    machine_.run();
  }

  enum Outcome { well, faulty, never_ends };
  Outcome run_round(Time delay) {
    delay_ = delay;
    has_ended_ = false;
    if (!chip_.core.run_for(soc::kSecond, [&] { return has_ended_; })) return never_ends;
    return outcome_;
  }

  ProbedMachine machine_{"tests/threads/races", static_cast<u64>(GetParam().race)};
  soc::Chip& chip_ = machine_.chip;

 private:
  u64 read(u64, int) override { return 0; }
  void write(u64 offset, int, u64 value) override {
    switch (kBegin + offset) {
      case kBegin: return chip_.core.schedule_after(delay_, [this] { raise_interrupt(); });
      case kServe: return chip_.interrupts.set_interrupt_line(kLine, false);
      case kEnd: has_ended_ = true; outcome_ = value ? faulty : well;
    }
  }

  void raise_interrupt() {
    const auto interrupt = [this] { chip_.interrupts.set_interrupt_line(kLine, true); };
    switch (GetParam().kind) {
      case InterruptKind::interrupt: return interrupt();
      case InterruptKind::bus_error: return chip_.core.raise_serror();
      case InterruptKind::fast_interrupt:  // a fast interrupt without a cause, and then the normal interrupt
        chip_.core.set_fiq(true);
        chip_.core.schedule_after(10, [this] { chip_.core.set_fiq(false); });
        chip_.core.schedule_after(soc::kMicrosecond, interrupt);
    }
  }

  Time delay_ = 0;
  Outcome outcome_ = well;
  bool has_ended_ = false;
};

TEST_P(ThreadOperations, SucceedEvenIfInterruptedAtAnyInstruction) {
  for (Time delay = GetParam().first; delay < GetParam().last; delay += GetParam().step)
    ASSERT_EQ(run_round(delay), well) << "after " << delay << " instructions\n"
                                      << chip_.core.inspector.describe();
}

constexpr Window kWindows[] = {
    {Race::take_semaphore, 1, 600},
    {Race::take_semaphore_in_time, 1, 900},
    {Race::take_one_of_several_semaphores, 1, 900},
    {Race::wait_for_event, 1, 900},
    {Race::remove_from_queue, 1, 600},
    {Race::add_to_full_queue, 1, 900},
    {Race::signal_event_sources, 1, 900},
    {Race::hold_lock_that_a_higher_thread_wants, 1, 300},
    {Race::lend_priority_to_two_owners, 1, 600},
    {Race::forbid_preemption, 1, 400},
    {Race::pause, 1, 6000, 7},
    {Race::end_and_join, 1, 6000, 7},
    {Race::time_out_of_semaphore, 19'000, 21'500},
    {Race::time_out_of_queue, 19'000, 21'500},
    {Race::time_out_while_others_run, 1, 300},
    {Race::yield_to_equal, 1, 400},
    {Race::mask_interrupts, 1, 300},
    {Race::become_less_urgent, 1, 300},
    {Race::have_another_suspended, 1, 400},
    {Race::take_semaphore, 1, 300, 1, InterruptKind::bus_error},
    {Race::signal_event_sources, 1, 500, 1, InterruptKind::bus_error},
    {Race::forbid_preemption, 1, 300, 1, InterruptKind::bus_error},
    {Race::yield_to_equal, 1, 400, 1, InterruptKind::bus_error},
    {Race::mask_interrupts, 1, 300, 1, InterruptKind::bus_error},
    {Race::signal_event_sources, 1, 500, 1, InterruptKind::fast_interrupt},
    {Race::yield_to_equal, 1, 400, 1, InterruptKind::fast_interrupt},
};
INSTANTIATE_TEST_SUITE_P(, ThreadOperations, testing::ValuesIn(kWindows));
}  // namespace
