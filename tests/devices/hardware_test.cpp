#include <gtest/gtest.h>

#include <algorithm>

#include "chip/probe.h"
#include "host/session.h"
#include "kernel/status.h"
#include "tests/devices/words.h"
#include "tests/machine.h"

namespace {
using soc::Time;

// A device that requests an interrupt until its handler has served it.
class Interrupter : public soc::Device {
 public:
  Interrupter(soc::Chip& chip) : chip_(chip) { chip.core.add_device(chip::kProbeAddress + kServe, 8, *this); }

  void raise(u32 line) { chip_.interrupts.set_interrupt_line(line, true); }

  std::vector<Time> served;
  u64 read(u64, int) override { return 0; }
  void write(u64, int, u64 line) override {
    chip_.interrupts.set_interrupt_line(static_cast<u32>(line), false);
    served.push_back(chip_.core.now());
  }

 private:
  soc::Chip& chip_;
};

struct Machine : ProbedMachine {
  explicit Machine(Scenario scenario)
      : ProbedMachine("tests/devices/devices", static_cast<u64>(scenario)), interrupter(chip) {
    load();
    run();
    if (const auto started = run_until(kReady); !started) throw std::runtime_error(started.message());
  }

  std::vector<soc::FirmwareProbe::Word> words(Word what) const {
    std::vector<soc::FirmwareProbe::Word> words = chip.probe.words;
    std::erase_if(words, [&](auto& word) { return word.offset != what; });
    return words;
  }

  Interrupter interrupter;
};

TEST(Devices, InterruptTheFirmwareUnlessMasked) {
  constexpr Time kAtOnce = soc::kMicrosecond;
  Machine machine(Scenario::lines);
  const auto& served = machine.interrupter.served;
  const auto serves = [&](u32 line, Time within) {
    const auto before = served.size();
    machine.interrupter.raise(line);
    machine.chip.core.run_for(within);
    return served.size() - before;
  };
  for (const u32 line : kLines) EXPECT_EQ(serves(line, kAtOnce), 1u);
  EXPECT_EQ(serves(kUnusedLine, soc::kSecond), 0u);

  EXPECT_EQ(serves(kShyLine, kAtOnce), 1u);
  EXPECT_EQ(serves(kShyLine, kAtOnce), 0u);
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(served.size(), 4u) << "the line stayed up while it was masked";
}

// The interrupt comes with the timer tick of the deadline; the callback runs a fraction of a microsecond later.
TEST(Devices, TimerCallbacksRunWithinAMicrosecondOfTheirDeadline) {
  constexpr Time kLatency = 400;
  Machine machine(Scenario::timers);
  machine.chip.core.run_for(601 * soc::kSecond);
  const auto armed = machine.words(kArmed), expired = machine.words(kExpired);
  ASSERT_EQ(expired.size(), std::size(kDelays));
  for (const auto& call : expired) {
    const Time deadline = armed[call.value].time + kDelays[call.value] * soc::kMicrosecond;
    EXPECT_GE(call.time, deadline) << kDelays[call.value];
    EXPECT_LE(call.time, deadline + kLatency) << kDelays[call.value];
  }

  const auto periods = machine.words(kPeriod);
  ASSERT_EQ(periods.size(), kPeriods + 1);
  for (const auto& period : periods) {
    const Time deadline = periods[0].time + period.value * kPeriodLength * soc::kMicrosecond;
    EXPECT_LE(period.time, deadline + kLatency) << period.value;
  }
}

TEST(Devices, AFullMailboxBlocksItsSender) {
  for (const Scenario scenario : {Scenario::full_host, Scenario::full_peer}) {
    Machine machine(scenario);
    auto& chip = machine.chip;
    auto& reader = scenario == Scenario::full_host ? chip.host : chip.link(2).peer;
    const auto status = machine.words(kStatus);
    ASSERT_EQ(status.size(), 2u);
    EXPECT_EQ(status[0].value, KSQ_ST_FULL);
    EXPECT_EQ(status[1].value, KSQ_ST_TIMED_OUT);
    EXPECT_NEAR(status[1].time - status[0].time, kShortWait * soc::kMicrosecond, soc::kMicrosecond);

    for (u64 waiting : {2, 1}) {
      chip.core.run_for(soc::kSecond);
      EXPECT_EQ(machine.words(kStatus).size(), 4 - waiting);
      EXPECT_EQ(reader.receive()->payload, 2 - waiting);
      chip.core.run_for(3 * soc::kMicrosecond);
      EXPECT_EQ(machine.words(kStatus).back().value, KSQ_ST_OK);
    }
    EXPECT_EQ(machine.words(kStatus).size(), 4u);
    for (u64 payload = 2; payload < kMessages; ++payload) EXPECT_EQ(reader.receive()->payload, payload);
  }
}

TEST(Devices, WakeAThreadWithin400Instructions) {
  Machine machine(Scenario::wake_up);
  for (int i = 0; i < 3; ++i) {
    machine.chip.core.run_for(soc::kMillisecond);
    const Time raised = machine.chip.core.now();
    machine.interrupter.raise(kLines[0]);
    machine.chip.core.run_for(soc::kMicrosecond);
    EXPECT_LE(machine.words(kThread).back().time - raised, 400u);
  }
}

TEST(Devices, TimerCallsCostFewInstructions) {
  Machine machine(Scenario::costs);
  const auto before = machine.words(kBefore), after = machine.words(kAfter);
  const auto cost = [&](int i) { return after.at(i).time - before.at(i).time; };
  EXPECT_LE(cost(0), 75) << "to arm a timer call";
  EXPECT_LE(cost(1), 35) << "to cancel it";
  EXPECT_LE(cost(2), 15) << "to read the time";
}

// Bit 2 of the core's error register reports a bus error; bit 4 marks it as fatal.
TEST(Core, SurvivesANonFatalAsynchronousBusError) {
  struct Case {
    u64 errors;
    std::optional<u32> stop_code;
  };
  for (const Case& c : {Case{1 << 2, {}}, {1 << 2 | 1 << 4, KSQ_STOP_EXCEPTION}, {0, KSQ_STOP_EXCEPTION}}) {
    soc::Chip chip;
    host::Session session("tests/devices/devices", chip);
    chip.probe.on_read = [](u64, int) { return static_cast<u64>(Scenario::lines); };
    session.start();
    session.run_for(soc::kMillisecond);
    u64& errors = chip.core.system_register(3, 15, 8, 0);
    errors = c.errors;
    chip.core.raise_serror();
    EXPECT_EQ(session.run_until_stopped(soc::kMillisecond), c.stop_code) << c.errors;
    EXPECT_EQ(errors, c.stop_code ? c.errors : 0);
  }
}

TEST(Mailbox, StopsTheFirmwareIfTooManyMessagesAreUnread) {
  soc::Chip chip;
  host::Session session("tests/devices/devices", chip);
  chip.probe.on_read = [](u64, int) { return static_cast<u64>(Scenario::lines); };
  session.start();
  session.run_for(soc::kMillisecond);
  for (u32 i = 0; i <= kMessages; ++i) chip.host.send({i, 60});
  EXPECT_EQ(session.run_until_stopped(), KSQ_STOP_ABORT);
}
}  // namespace
