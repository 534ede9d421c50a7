// needs: images/dispfw images/hubfw images/gpufw images/dmashimfw
// Whichever way its host puts an image to sleep, it answers as long as it can be reached, and is on again afterwards.
#include <gtest/gtest.h>

#include "host/machines.h"

namespace {
using States = std::vector<u32>;  // one after the other; a sleep ends with a start

class Sequences : public testing::TestWithParam<const char*> {
 protected:
  void boot() {
    machine = host::make_machine(GetParam());
    machine->session.boot();
  }
  bool is_in(u32 state) {
    return machine->session.run_until([&] { return machine->session.management.power() == state; });
  }
  bool answers() {
    host::Management& management = machine->session.management;
    management.echo(++echoes_);
    return machine->session.run_until([&] { return management.echoed() == echoes_; });
  }
  // Through all states and back to "on".
  void visit(const States& states) {
    host::Management& management = machine->session.management;
    u32 power = KSQ_POWER_ON;
    for (const u32 state : states) {
      SCOPED_TRACE(state);
      management.request_power(state);
      ASSERT_TRUE(is_in(state));
      if (state >= KSQ_POWER_QUIESCED) {
        power = state;
        continue;
      }
      machine->session.run_for(soc::kMillisecond);
      if (machine->chip.core.is_off())
        machine->chip.start(soc::map::kRam);
      else
        management.request_power(power);
      ASSERT_TRUE(is_in(power)) << "it does not come back";
    }
    if (power != KSQ_POWER_ON) management.request_power(KSQ_POWER_ON);
    ASSERT_TRUE(machine->session.run_until(machine->session.is_up));
    ASSERT_TRUE(answers());
    machine->session.run_for(10 * soc::kMillisecond);
  }

  std::unique_ptr<host::Machine> machine;

 private:
  u32 echoes_ = 0;
};
INSTANTIATE_TEST_SUITE_P(All, Sequences, testing::Values("dispfw", "hubfw", "gpufw", "dmashimfw"),
                         [](const auto& image) { return std::string(image.param); });

constexpr u32 kSleeps[] = {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP,
                           KSQ_POWER_DEEP_SLEEP_UNREACHABLE};

TEST_P(Sequences, LeadBack) {
  for (const u32 sleep : kSleeps)
    for (const States& states :
         {States{sleep}, {KSQ_POWER_QUIESCED, sleep}, {KSQ_POWER_QUIESCED, sleep, sleep}}) {
      SCOPED_TRACE(testing::PrintToString(states));
      try {
        if (!machine) boot();
        if (visit(states); machine->session.is_up()) continue;
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
      machine.reset();  // the next one starts afresh
    }
}
}  // namespace
