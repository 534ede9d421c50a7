// needs: kernel/time/generic_timebase.cpp
#include "kernel/time/timer.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "kernel/core/wait.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/image/patches.h"
#include "kernel/native/interrupts.h"
#include "kernel/time/armv8_decrementer.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/time/timesync.h"
#include "soc/core/generic_timer.h"

// Simulates the core's timer and its interrupt lines.
namespace {
soc::Time now;  // in nanoseconds
soc::GenericTimer hardware(24'000'000);
constexpr u64 kTimerValue = 0x30'F804, kTimerControl = 0x32'F804, kTimerCompare = 0x34'F804;

constexpr u32 kLine = 0x7'0000, kSecondLine = 0x1'0011;
struct Line {
  KSQ_interrupt_handler handler;
  void* argument;
  bool raised;
};
std::map<u32, Line> lines;
}  // namespace

u64 read_counter() { return hardware.ticks(now); }
u32 read_counter_frequency() { return 24'000'000; }
u32 read_timer_value() {
  u64 value = 0;
  hardware.read(kTimerValue, now, value);
  return static_cast<u32>(value);
}
void write_timer_value(u32 ticks) { hardware.write(kTimerValue, now, ticks); }
void postpone_timer(u64 ticks) {
  u64 compare = 0;
  hardware.read(kTimerCompare, now, compare);
  hardware.write(kTimerCompare, now, compare + ticks);
}
void write_timer_control(u64 control) { hardware.write(kTimerControl, now, control); }

u64 _arm_restart_count;
Patch<u64> __ksq_patch__ksq_dev_timebase_offset{.value = 1'000'000'000'000};
Timebase KSQ_DEV_TIMEBASE;
Decrementer KSQ_dev_decrementer(kLine);
TimeSynchronisation KSQ_dev_timesync_0;
InterruptController KSQ_dev_wrapper_icu;

void KSQ_interrupt_attach(u32 line, KSQ_interrupt_handler handler, void* argument) {
  lines[line] = {handler, argument, false};
}
KSQ_status KSQ_interrupt_enable(u32) { return KSQ_ST_OK; }
KSQ_status InterruptController::configure(u32, u32) { return KSQ_ST_OK; }
KSQ_status InterruptController::raise(u32 line) {
  lines.at(line).raised = true;
  return KSQ_ST_OK;
}

namespace {
void interrupt(u32 line) {
  native_interrupts_enabled = false;
  lines.at(line).handler(lines.at(line).argument);
  native_interrupts_enabled = true;
}

void run_until(soc::Time end) {
  while (true) {
    if (!hardware.output(now)) {
      const auto rise = hardware.next_rising_edge(now);
      if (!rise || *rise > end) break;
      now = *rise;
    }
    interrupt(kLine);
    if (lines.contains(kSecondLine) && std::exchange(lines[kSecondLine].raised, false))
      interrupt(kSecondLine);
  }
  now = end;
}

struct Fired {
  int call;
  u64 tick;
  bool operator==(const Fired&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Fired& fired) {
  return out << fired.call << " at " << fired.tick;
}
std::vector<Fired> fired;
u64 start;  // value of the timebase at the beginning of the test

struct Call : _ksq_timer_call {
  explicit Call(int number = 0) : number(number) {
    callback = [](void* self) { static_cast<Call*>(self)->run(); };
    argument = this;
  }
  void run() {
    fired.push_back({number, _ksq_timebase_now() - start});
    if (then) then();
  }
  int number;
  std::function<void()> then;
};

// Parameter: Decrementer::second_line, the interrupt line that calls the callback. 0: the timer's own line does.
class Timer : public testing::TestWithParam<u32> {
 protected:
  void SetUp() override {
    KSQ_dev_decrementer.second_line = GetParam();
    lines.clear();
    ASSERT_EQ(_ksq_dev_control(&KSQ_DEV_TIMEBASE, KSQ_DEV_INIT), KSQ_ST_OK);
    ASSERT_EQ(_ksq_dev_control(&KSQ_dev_decrementer, KSQ_DEV_INIT), KSQ_ST_OK);
    // Starts exactly at the beginning of a tick, so that no call is delayed by a part of a tick.
    now = (now / soc::kSecond + 1) * soc::kSecond;
    start = _ksq_timebase_now();
    fired.clear();
  }
  void TearDown() override { EXPECT_EQ(_ksq_timer_next_deadline(&start), KSQ_ST_EMPTY); }
};
INSTANTIATE_TEST_SUITE_P(, Timer, testing::Values(0, kSecondLine));

TEST_P(Timer, RunsCallsInTheOrderOfTheirDeadlines) {
  Call a(1), b(2), c(3), d(4), e(5), f(6);
  KSQ_timer_call_after(&a, 200);
  KSQ_timer_call_after(&b, 100);
  KSQ_timer_call_after(&c, 200);
  KSQ_timer_call_after(&d, 600'000'000);  // needs several steps of the hardware timer
  KSQ_timer_call_after(&e, 0);
  KSQ_timer_call_after(&f, 50);
  KSQ_timer_call_after(&f, 300);  // changes its deadline
  run_until(now + 601 * soc::kSecond);
  EXPECT_EQ(fired,
            (std::vector<Fired>{{5, 1}, {2, 2400}, {1, 4800}, {3, 4800}, {6, 7200}, {4, 14'400'000'000}}));
}

TEST_P(Timer, CallbacksCanArmAndCancelCalls) {
  Call first(1), second(2), third(3), periodic(4);
  first.then = [&] {
    KSQ_timer_cancel(&second);
    if (fired.size() < 6) KSQ_timer_call_after(&first, 10);
  };
  periodic.then = [&] {
    if (fired.size() > 6) KSQ_timer_cancel(&periodic);
  };
  KSQ_timer_call_after(&first, 10);
  KSQ_timer_call_after(&second, 10);  // due at the same time, but cancelled before it runs
  KSQ_timer_call_after(&third, 25);
  KSQ_timer_call_every(&periodic, 15);
  run_until(now + soc::kSecond);
  EXPECT_EQ(fired,
            (std::vector<Fired>{{1, 240}, {4, 360}, {1, 480}, {3, 600}, {4, 720}, {1, 720}, {4, 1080}}));
}

TEST_P(Timer, CallsOnceForSeveralMissedPeriods) {
  Call periodic(1);
  periodic.then = [&] {
    if (fired.size() == 4) KSQ_timer_cancel(&periodic);
  };
  KSQ_timer_call_every(&periodic, 100);
  now += 250 * soc::kMicrosecond;  // no timer interrupt is handled meanwhile, as if interrupts were masked
  run_until(now + soc::kSecond);
  EXPECT_EQ(fired, (std::vector<Fired>{{1, 6000}, {1, 7200}, {1, 9600}, {1, 12'000}}));
}

// Compares with a simple list: each due call runs once, in the order of deadline and age.
TEST_P(Timer, KeepsTheOrderDuringRandomUse) {
  struct Expected {
    u64 deadline, period, age;
  };
  std::mt19937 random(7);
  std::vector<Call> calls;
  for (int i = 0; i < 8; ++i) calls.emplace_back(i);
  for (Call& call : calls) call.argument = &call;
  std::map<int, Expected> armed;
  std::vector<Fired> expected;
  u64 age = 0;

  for (int step = 0; step < 5000; ++step) {
    Call& call = calls[random() % calls.size()];
    const u64 microseconds = 1 + random() % 20, tick = _ksq_timebase_now() - start;
    switch (random() % 4) {
      case 0:
        KSQ_timer_cancel(&call);
        armed.erase(call.number);
        break;
      case 1:
        KSQ_timer_call_after(&call, microseconds);
        armed[call.number] = {tick + 24 * microseconds, 0, ++age};
        break;
      case 2:
        KSQ_timer_call_every(&call, microseconds);
        armed[call.number] = {tick + 24 * microseconds, 24 * microseconds, ++age};
        break;
      case 3: {
        const u64 end = tick + 24 * microseconds;
        while (!armed.empty()) {
          auto& [number, next] = *std::ranges::min_element(
              armed, {}, [](auto& entry) { return std::pair(entry.second.deadline, entry.second.age); });
          if (next.deadline > end) break;
          expected.push_back({number, next.deadline});
          if (next.period) {
            next.deadline += next.period;
            next.age = ++age;
          } else {
            armed.erase(number);
          }
        }
        run_until(now + 1000 * microseconds);
      }
    }
    ASSERT_EQ(fired, expected) << "step " << step;
  }
  for (Call& call : calls) KSQ_timer_cancel(&call);
}

TEST_P(Timer, HardwareTimerStopsWhenTheOnlyCallIsCancelled) {
  Call call;
  u64 ticks;
  KSQ_timer_call_after(&call, 1000);
  EXPECT_EQ(Decrementer::Methods::remaining(&KSQ_dev_decrementer, &ticks), KSQ_ST_OK);
  EXPECT_EQ(ticks, 24'000u);
  KSQ_timer_cancel(&call);
  KSQ_timer_cancel(&call);
  EXPECT_EQ(Decrementer::Methods::remaining(&KSQ_dev_decrementer, &ticks), KSQ_ST_NOT_READY);
  EXPECT_FALSE(hardware.next_rising_edge(now));
}

TEST_P(Timer, DoesNotWakeTheCoreForDeferrableCalls) {
  Call patient(1), other(2);
  patient.is_deferrable = true;
  KSQ_timer_call_after(&patient, 100);
  _ksq_timer_fall_asleep();
  EXPECT_FALSE(hardware.next_rising_edge(now)) << "there is nothing else";
  _ksq_timer_wake();
  KSQ_timer_call_after(&other, 500);
  _ksq_timer_fall_asleep();
  EXPECT_EQ(*hardware.next_rising_edge(now), now + 500 * soc::kMicrosecond);
  now += 500 * soc::kMicrosecond;
  _ksq_timer_wake();
  run_until(now + soc::kMillisecond);
  EXPECT_EQ(fired, (std::vector<Fired>{{1, 12'001}, {2, 12'001}}));
}

TEST_P(Timer, RestoresTheHardwareTimerAfterPowerLoss) {
  ASSERT_EQ(_ksq_dev_control(&KSQ_dev_timesync_0, KSQ_DEV_INIT), KSQ_ST_OK);
  Call call(1);
  KSQ_timer_call_after(&call, 1000);
  EXPECT_EQ(_ksq_dev_control(&KSQ_dev_timesync_0, KSQ_DEV_IDLE), KSQ_ST_OK);
  hardware = soc::GenericTimer(24'000'000);
  ++_arm_restart_count;
  now += 400 * soc::kMicrosecond;
  EXPECT_EQ(_ksq_dev_control(&KSQ_dev_timesync_0, KSQ_DEV_WAKE), KSQ_ST_OK);
  run_until(now + soc::kSecond);
  EXPECT_EQ(fired, (std::vector<Fired>{{1, 24'000}}));
}

TEST_P(Timer, ArmsTimersForATimeOrADuration) {
  const auto rises_after = [] { return hardware.next_rising_edge(now).value_or(0) - now; };
  _ksq_timer_arm_time(&KSQ_dev_decrementer, KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE) + 3);
  EXPECT_EQ(rises_after(), 3000u);
  _ksq_timer_arm_time(&KSQ_dev_decrementer, 0);  // in the past
  EXPECT_EQ(rises_after(), 42u);
  _ksq_timer_arm_ticks(&KSQ_dev_decrementer, 48);
  _ksq_timer_arm_ticks(&KSQ_dev_decrementer, -1);
  EXPECT_EQ(rises_after(), 2000u);
}
}  // namespace
