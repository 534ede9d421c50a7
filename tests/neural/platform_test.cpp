#include "tests/neural/platform.h"

#include <gtest/gtest.h>

#include "host/neural/machine.h"

namespace {
struct NeuralPlatform : testing::Test {
  void boot(Scenario scenario) {
    machine.chip.probe.on_read = [=](u64, int) { return static_cast<u64>(scenario); };
    machine.session.boot();
  }
  // Returns the log texts after the start-up messages.
  std::string log_text() const {
    const std::string greeting = "mmu logger : enabled\n";
    return machine.host.texts.substr(machine.host.texts.find(greeting) + greeting.size());
  }
  host::NeuralMachine machine{"tests/neural/platform"};
};

TEST_F(NeuralPlatform, SleepsUntilTheHostWakesIt) {
  boot(Scenario::sleeps);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_TRUE(machine.host.is_asleep());
  EXPECT_TRUE(machine.chip.core.is_off());
  EXPECT_EQ(log_text(), "phase 0\n");
  machine.host.wake();
  machine.session.run_for(soc::kMillisecond);
  EXPECT_TRUE(machine.host.is_up());
  EXPECT_EQ(log_text(), "phase 0\nphase 1\nslept well\n");
}

TEST_F(NeuralPlatform, NotifiesTheHostOfItsShutdown) {
  boot(Scenario::shuts_down);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_TRUE(machine.host.is_up());
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(machine.host.is_asleep());
  EXPECT_TRUE(machine.chip.core.is_off());
}

TEST_F(NeuralPlatform, WaitsUntilTheHostReleasesTheirSharedLock) {
  boot(Scenario::has_token);
  const struct {
    u32 host_writes;
    const char* reported;
  } steps[] = {
      {kLockTakenValue, ""}, {kLockAvailableValue, "ours\n"}, {kLockTakenValue, "ours\ngiven twice\n"}};
  for (const auto& step : steps) {
    machine.platform.set_scratch(kScratchLock, step.host_writes);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(log_text(), step.reported);
    EXPECT_EQ(machine.platform.scratch(kScratchLock), *step.reported ? kLockAvailableValue : kLockTakenValue);
  }
}

TEST_F(NeuralPlatform, TicksAtTheRequestedInterval) {
  boot(Scenario::ticks);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.chip.probe.values(8), (std::vector<u64>{1, 2, 3}));
}

struct NeuralCrash : testing::TestWithParam<std::pair<Scenario, const char*>> {};
INSTANTIATE_TEST_SUITE_P(, NeuralCrash,
                         testing::Values(std::pair(Scenario::crashes, "Thread 0x"),
                                         std::pair(Scenario::crashes_in_interrupt, "Interrupt Context\n")));

TEST_P(NeuralCrash, IsReportedToTheHost) {
  host::NeuralMachine machine{"tests/neural/platform"};
  const auto [scenario, context] = GetParam();
  machine.chip.probe.on_read = [=](u64, int) { return static_cast<u64>(scenario); };
  machine.chip.control_block.write(0x14'0008, 8, 0xA5);
  machine.session.start();
  ASSERT_EQ(machine.session.run_until_stopped(), KSQ_STOP_EXCEPTION);

  const std::string& texts = machine.host.texts;
  const std::string report = texts.substr(texts.find("\n\n\tException:  "));
  EXPECT_NE(report.find(context), std::string::npos) << report;
  const std::string title = "CPU = 0\n\n\tCall stack:\n  ";
  const u64 place = std::stoull(report.substr(report.find(title) + title.size()), nullptr, 16);
  EXPECT_TRUE(machine.session.image.symbols.function_at(place).starts_with("crash"));
  EXPECT_NE(report.find("  far   0x0000000000000123  esr   0x"), std::string::npos);
  EXPECT_NE(report.find("\n  x28   0x0000000000000000  x29   0x"), std::string::npos);
  EXPECT_NE(report.find("  L2C_ERR_STS  0x00000000000000A5\n"), std::string::npos);
}

TEST_F(NeuralPlatform, StoresTheReasonOfAnEarlyPanic) {
  machine.chip.probe.on_read = [](u64, int) { return static_cast<u64>(Scenario::panics); };
  machine.session.start();
  EXPECT_EQ(machine.session.run_until_stopped(), 5u);
  const auto& record =
      machine.session.memory.at(machine.platform.scratch(kScratchHandshake), sizeof(EarlyPanic))
          .at<EarlyPanic>();
  EXPECT_EQ(record.code, 5u);
  EXPECT_STREQ(record.text, "no mill");
}
}  // namespace
