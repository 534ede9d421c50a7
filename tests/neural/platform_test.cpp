#include "tests/neural/platform.h"

#include <gtest/gtest.h>

#include "host/neural/machine.h"

namespace {
struct NeuralPlatform : testing::Test {
  void boot(Scenario scenario) {
    machine.chip.probe.on_read = [=](u64, int) { return static_cast<u64>(scenario); };
    machine.session.boot();
  }
  // What it has said since the last line of its greeting.
  std::string story() const {
    const std::string greeting = "mmu logger : enabled\n";
    return machine.host.texts.substr(machine.host.texts.find(greeting) + greeting.size());
  }
  host::NeuralMachine machine{"tests/neural/platform"};
};

TEST_F(NeuralPlatform, SleepsUntilTheHostStartsItAgain) {
  boot(Scenario::sleeps);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_TRUE(machine.host.is_asleep());
  EXPECT_TRUE(machine.chip.core.is_off());
  EXPECT_EQ(story(), "phase 0\n");
  machine.host.wake();
  machine.session.run_for(soc::kMillisecond);
  EXPECT_TRUE(machine.host.is_up());
  EXPECT_EQ(story(), "phase 0\nphase 1\nslept well\n");
}

TEST_F(NeuralPlatform, TellsTheHostWhenItIsOver) {
  boot(Scenario::shuts_down);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_TRUE(machine.host.is_up());
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(machine.host.is_asleep());
  EXPECT_TRUE(machine.chip.core.is_off());
}

TEST_F(NeuralPlatform, PassesTheTokenOn) {
  boot(Scenario::has_token);
  const struct {
    u32 host_writes;
    const char* told;
  } steps[] = {{kTokenTaken, ""}, {kTokenAvailable, "ours\n"}, {kTokenTaken, "ours\ngiven twice\n"}};
  for (const auto& step : steps) {
    machine.platform.set_scratch(kScratchToken, step.host_writes);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(story(), step.told);
    EXPECT_EQ(machine.platform.scratch(kScratchToken), *step.told ? kTokenAvailable : kTokenTaken);
  }
}

TEST_F(NeuralPlatform, TicksAsOftenAsItIsTold) {
  boot(Scenario::ticks);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.chip.probe.values(8), (std::vector<u64>{1, 2, 3}));
}
}  // namespace
