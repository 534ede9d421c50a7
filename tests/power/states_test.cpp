#include "tests/power/states.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/session.h"

namespace {
struct Change {
  u32 from, to;
  bool operator==(const Change&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Change& change) {
  return out << change.from << '>' << change.to;
}

struct Machine {
  explicit Machine(bool retention = true) : chip({.retention = retention}) {}

  std::vector<u64> reported(Report what) const { return chip.probe.values(what); }
  std::vector<Change> changes(Report what) const {
    std::vector<Change> changes;
    for (const u64 value : reported(what))
      changes.push_back({static_cast<u32>(value >> 8), static_cast<u32>(value & 0xFF)});
    return changes;
  }
  u32 counted() const {
    const auto counts = reported(kCount);
    return counts.empty() ? 0 : counts.back();
  }
  void count_to(u32 count) {
    ASSERT_TRUE(session.run_until([&] { return counted() >= count; })) << counted();
  }
  void boot(u32 platform_mode = 0, u32 deep_idle_mode = 0) {
    session.image.patches().set('TPlM', platform_mode);
    session.image.patches().set('TDpM', deep_idle_mode);
    session.boot();
    count_to(3);
  }
  void wake() { chip.start(chip::kRamAddress); }

  soc::Chip chip;
  host::Session session{"tests/power/states", chip};
  host::ManagementProtocol& management = session.management;
};

TEST(Start, CoreWithoutRetentionCanStartAgainWhileItHasPower) {
  Machine machine(false);
  for (const u32 start : {1, 2}) {
    SCOPED_TRACE(start);
    machine.boot();
    machine.session.run_for(100 * soc::kMillisecond);
  }
}

TEST(CoprocessorSleep, ThreadsContinueAfterwards) {
  for (const u32 state : {KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP,
                          KSQ_POWER_SLEEP}) {
    SCOPED_TRACE(state);
    Machine machine;
    machine.boot();
    for (const u32 round : {1, 2}) {
      machine.management.request_power(state);
      ASSERT_TRUE(machine.session.run_until([&] { return machine.chip.core.is_off(); }));
      machine.session.run_for(soc::kSecond);
      EXPECT_EQ(machine.management.power(), state);
      const u32 counted = machine.counted();
      machine.wake();
      ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
      machine.count_to(counted + 3);
      const auto counts = machine.reported(kCount);
      for (u32 i = 0; i < counts.size(); ++i) EXPECT_EQ(counts[i], i + 1) << round;
    }
  }
}

TEST(CoprocessorSleep, EndsWithoutARestartIfTheCoreStayedOn) {
  for (const bool retention : {true, false}) {
    Machine machine(retention);
    machine.boot(0, 2);
    machine.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.power() == KSQ_POWER_SLEEP; }));
    const u32 counted = machine.counted();
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(machine.counted(), counted);
    EXPECT_FALSE(machine.chip.core.is_off());
    machine.management.request_power(KSQ_POWER_ON);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.power() == KSQ_POWER_ON; }));
    machine.count_to(counted + 3);
  }
}

// The host cancels the sleep at every moment of the transition.
TEST(CoprocessorSleep, CanBeCancelledByTheHostAtAnyMoment) {
  Machine machine;
  machine.boot(0, 2);
  for (soc::Time delay = 0; delay < 40 * soc::kMicrosecond; delay += 170) {
    SCOPED_TRACE(delay);
    machine.management.request_power(KSQ_POWER_SLEEP);
    machine.chip.core.schedule_after(delay, [&] { machine.management.request_power(KSQ_POWER_ON); });
    machine.session.run_for(delay + soc::kMicrosecond);
    machine.count_to(machine.counted() + 2);
  }
}

TEST(CoprocessorSleep, CoreStaysOffUntilTheHostStartsIt) {
  Machine machine;
  machine.boot();
  machine.management.request_power(KSQ_POWER_OFF);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.chip.core.is_off(); }));
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.management.power(), KSQ_POWER_OFF);
}

// The quiesced state is not a sleep: the core stays on.
TEST(QuiescedPowerState, ThreadsContinueToRun) {
  Machine machine;
  machine.boot();
  machine.management.request_power(KSQ_POWER_QUIESCED);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.management.power() == KSQ_POWER_QUIESCED; }));
  machine.count_to(machine.counted() + 3);
  machine.management.request_power(KSQ_POWER_ON);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.management.power() == KSQ_POWER_ON; }));
}

TEST(Idle, CoreEntersAndLeavesTheConfiguredIdleState) {
  constexpr struct {
    u32 platform_mode, state;
    bool retention;
  } cases[] = {{0, 16, true}, {0, 16, false}, {2, 16, true}, {2, 16, false}, {4, 8, true}, {4, 8, false}};
  for (const auto& [platform_mode, state, retention] : cases) {
    SCOPED_TRACE(testing::Message() << "mode " << platform_mode << ", retention " << retention);
    Machine machine(retention);
    machine.boot(platform_mode);
    machine.chip.probe.words.clear();
    const soc::Time start = machine.chip.core.now();
    machine.session.run_for(20 * soc::kMillisecond);
    EXPECT_NEAR(static_cast<double>(machine.reported(kCount).size()), 20, 1)
        << machine.chip.core.now() - start;
    const auto changes = machine.changes(kLocalChange);
    EXPECT_GE(changes.size(), 38u);
    for (const Change& change : changes)
      EXPECT_TRUE(change == (Change{33, state}) || change == (Change{state, 33})) << change;
    machine.management.echo(7);  // the host's message wakes the core
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.last_echo() == 7; }));
  }
}

TEST(Idle, CallsSleepCallbacksOnlyIfTheCoreLosesItsState) {
  for (const bool retention : {true, false}) {
    SCOPED_TRACE(retention);
    Machine machine(retention);
    machine.session.image.patches().set('TINp', 1);
    machine.boot();
    machine.chip.probe.words.clear();
    machine.session.run_for(20 * soc::kMillisecond);
    EXPECT_GE(machine.reported(kCount).size(), 19u);
    EXPECT_EQ(machine.changes(kLocalChange).empty(), retention);
    machine.management.request_power(KSQ_POWER_QUIESCED);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.power() == KSQ_POWER_QUIESCED; }));
    EXPECT_EQ(std::ranges::count(machine.changes(kLocalChange), Change{KSQ_POWER_ON, KSQ_POWER_QUIESCED}), 1);
  }
}

// The image's thread has just incremented its counter and is about to let the core idle. The test sends messages of the
// host at every moment of this transition.
TEST(Idle, AnswersMessagesThatArriveWhileTheCoreGoesIdle) {
  constexpr struct { bool retention, ignores_naps; } cases[] = {{true, false}, {true, true}, {false, false}};
  for (const auto& [retention, ignores_naps] : cases) {
    SCOPED_TRACE(testing::Message() << "retention " << retention << ", ignores naps " << ignores_naps);
    Machine machine(retention);
    machine.session.image.patches().set('TINp', ignores_naps);
    machine.boot();
    auto& [chip, session, management] = machine;
    u32 echoes = 0;
    for (soc::Time delay = 0; delay < 20 * soc::kMicrosecond;
         delay += delay < 2 * soc::kMicrosecond ? 29 : 230) {
      SCOPED_TRACE(delay);
      machine.count_to(machine.counted() + 1);
      chip.core.schedule_after(delay, [&] {
        management.hold_power();
        management.request_power(KSQ_POWER_QUIESCED);
        management.echo(++echoes);
      });
      ASSERT_TRUE(session.run_until(
          [&] { return management.power() == KSQ_POWER_QUIESCED && management.last_echo() == echoes; },
          soc::kMillisecond));
      management.release_power();
      management.request_power(KSQ_POWER_ON);
      ASSERT_TRUE(session.run_until([&] { return management.power() == KSQ_POWER_ON; }, soc::kMillisecond));
    }
  }
}

// The core reports a bus error at every moment of the transition to idle. The thread that the error handler wakes must
// run without waiting for an interrupt.
TEST(Idle, DoesNotDelayThreadsWokenByABusError) {
  for (const bool ignores_naps : {true, false}) {
    SCOPED_TRACE(ignores_naps);
    Machine machine;
    machine.session.image.patches().set('TINp', ignores_naps);
    machine.boot();
    for (soc::Time delay = 0; delay < 6 * soc::kMicrosecond; delay += 37) {
      SCOPED_TRACE(delay);
      machine.count_to(machine.counted() + 1);
      const std::size_t errors = machine.reported(kBusError).size();
      machine.chip.core.schedule_after(delay, [&] { machine.chip.core.raise_serror(); });
      machine.session.run_for(delay + 20 * soc::kMicrosecond);
      ASSERT_EQ(machine.reported(kBusError).size(), errors + 1);
    }
  }
}

TEST(Idle, IsSkippedWhenATimerCallIsDueSoon) {
  for (const u32 timeout : {500u, 1500u}) {  // in microseconds; the image's timer call is due every 1000
    Machine machine;
    machine.session.image.patches().set('TIdT', timeout);
    machine.boot();
    machine.chip.probe.words.clear();
    machine.session.run_for(20 * soc::kMillisecond);
    EXPECT_EQ(machine.changes(kLocalChange).empty(), timeout > 1000);
    EXPECT_GE(machine.reported(kCount).size(), 19u);
  }
}

// The duty cycle is the percentage of time in which the core was awake.
TEST(Idle, LowersTheReportedDutyCycle) {
  Machine machine;
  machine.boot();
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_LE(machine.reported(kDutyCycle).back(), 1u);
  machine.management.hold_power();
  // Keeps the core awake for the same time that it was idle before.
  machine.session.run_for(machine.chip.core.now());
  machine.management.release_power();
  machine.count_to(machine.counted() + 2);
  EXPECT_NEAR(machine.reported(kDutyCycle).back(), 50, 1);
}

TEST(HostSleep, IsAcknowledgedAfterAllClientsWereNotified) {
  Machine machine;
  machine.boot();
  machine.management.switches_on = false;
  const auto& transcript = machine.session.mailbox.transcript;
  std::vector<Change> expected = {{KSQ_POWER_OFF, KSQ_POWER_ON}};
  u32 power = KSQ_POWER_ON;
  for (const u32 next : {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_ON,
                         KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_ON}) {
    machine.management.set_host_power_state(next);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.host_power_state() == next; }));
    expected.push_back({power, next});
    EXPECT_EQ(machine.changes(kHostChange), expected);
    EXPECT_LT(machine.chip.probe.words.back().time, transcript.back().time);
    power = next;
  }
}

// A host that waits for each power change to be acknowledged, and otherwise acts at random.
TEST(Power, ThreadsContinueAfterRandomPowerChanges) {
  std::mt19937 random(1);
  const auto one_of = [&](std::initializer_list<u32> values) {
    return values.begin()[random() % values.size()];
  };
  for (const u32 platform_mode : {0, 4}) {
    for (const bool retention : {true, false}) {
      SCOPED_TRACE(testing::Message() << "mode " << platform_mode << ", retention " << retention);
      Machine machine(retention);
      machine.session.image.patches().set('TINp', random() % 2);
      const u32 deep_idle_mode = random() % 3;
      machine.boot(platform_mode, deep_idle_mode);
      auto& [chip, session, management] = machine;
      management.switches_on = false;  // the test switches the power itself
      u32 host_power = KSQ_POWER_ON, holds = 0;
      for (u32 step = 0; step < 100; ++step) {
        SCOPED_TRACE(step);
        const u32 action = random() % 8;
        if (action == 0) {
          management.hold_power();
          ++holds;
        } else if (action == 1 && holds) {
          management.release_power();
          --holds;
        } else if (action == 2) {
          const u32 state = one_of({KSQ_POWER_ON, KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_SLEEP});
          if (state == host_power) continue;
          management.set_host_power_state(host_power = state);
          ASSERT_TRUE(session.run_until([&] { return management.host_power_state() == state; }));
        } else if (action == 3) {
          const u32 state = one_of({3, 4, 5, 8, 32, 33});
          if (state == management.power()) continue;
          management.request_power(state);
          ASSERT_TRUE(session.run_until([&] { return management.power() == state; })) << state;
          if (state >= KSQ_POWER_QUIESCED) continue;
          if (state == KSQ_POWER_SLEEP && deep_idle_mode == 2) {
            management.request_power(KSQ_POWER_ON);
            ASSERT_TRUE(session.run_until([&] { return management.power() == KSQ_POWER_ON; }));
          } else {
            ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
            machine.wake();
            ASSERT_TRUE(session.run_until([&] { return management.power() >= KSQ_POWER_QUIESCED; }));
          }
        } else {
          session.run_for(random() % (2 * soc::kMillisecond));
        }
      }
      machine.count_to(machine.counted() + 3);
      const auto counts = machine.reported(kCount);
      for (u32 i = 0; i < counts.size(); ++i) ASSERT_EQ(counts[i], i + 1);
    }
  }
}
}  // namespace
