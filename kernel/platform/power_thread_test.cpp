// needs: kernel/power/power.cpp kernel/platform/low_power.cpp
#include "kernel/platform/power_thread.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/host/management.h"
#include "kernel/native/clock.h"
#include "kernel/native/stopped.h"
#include "kernel/native/threads.h"
#include "kernel/platform/platform.h"
#include "kernel/power/machine.h"
#include "kernel/threads/thread.h"

namespace {
// Records all effects on the rest of the system in order.
std::string story;
void tell(const char* what, u32 state) { story += what + std::to_string(state) + ' '; }
std::string take_story() { return std::exchange(story, ""); }

struct PoweredDown {};
// Whether _ksq_arch_hibernate returns as if the core had just woken up from a power-down.
bool comes_back;
bool keeps_state;
bool others_are_ready;
bool has_words;  // there are unhandled messages from the host
u64 next_deadline;
std::function<void()> on_callback_b, on_sleep;
}  // namespace

void KSQ_platform_hibernate(u32 state) { tell("suspend", state); }
void KSQ_platform_resume(u32 state) { tell("resume", state); }
void _ksq_platform_begin_nap() { story += "nap "; }
void _ksq_platform_end_nap() { story += "back "; }
void KSQ_platform_set_minimum_power_state(u32 state) { tell("hook", state); }
KSQ_status KSQ_platform_ack_local_power_state(u32 state) { return tell("ack", state), KSQ_ST_OK; }
KSQ_status KSQ_platform_ack_remote_power_state(u32 state, ManagementEndpointState*) {
  return tell("host-ack", state), KSQ_ST_OK;
}
bool _ksq_mgmt_has_messages() { return has_words; }
u32 _ksq_arch_hibernate() {
  story += "save ";
  return !comes_back;
}
void _ksq_arch_power_down() { throw PoweredDown(); }
bool _ksq_arch_has_retention() { return keeps_state; }
bool _ksq_arch_wait_for_interrupt() {
  story += "wait ";
  if (on_sleep) on_sleep();
  return false;
}
void (*_ksq_platform_wait_for_interrupt)() = [] { story += "platform-wait "; };
void _ksq_dcache_clean_whole() { story += "clean "; }
bool KSQ_enable_fiq(bool) { return true; }
bool _ksq_scheduler_has_only_caller() { return !others_are_ready; }
void _ksq_timer_fall_asleep() {}
void _ksq_timer_wake() {}
KSQ_status _ksq_timer_next_deadline(u64* microseconds) {
  *microseconds = next_deadline;
  return next_deadline ? KSQ_ST_OK : KSQ_ST_EMPTY;
}
void KSQ_timer_call_after(_ksq_timer_call* call, u64) { call->callback(call->argument); }
void KSQ_timer_cancel(_ksq_timer_call*) {}

namespace {
void note(const char* name, const KSQ_power_change& change) {
  story += name + std::to_string(change.from) + ">" + std::to_string(change.to) + ' ';
}
void note_a(void*, const KSQ_power_change& change) { note("a", change); }
void note_b(void*, const KSQ_power_change& change) {
  note("b", change);
  if (on_callback_b) on_callback_b();
}

class PowerThreadTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    _ksq_power.thread = reinterpret_cast<_ksq_thread*>(8);
    EXPECT_EQ(KSQ_power_register_callback(note_a, nullptr), KSQ_ST_OK);
    EXPECT_EQ(KSQ_power_register_callback(note_b, nullptr), KSQ_ST_OK);
  }
  PowerThreadTest() {
    _ksq_power.holds = 0;
    _ksq_power.state = _ksq_power.entering = KSQ_POWER_OFF;
    _ksq_power.requested = KSQ_POWER_OFF;
    _ksq_power.hosts[0].state = _ksq_power.hosts[0].requested = KSQ_POWER_OFF;
    _ksq_power.sleep = SleepTracker{false};
    _ksq_power.hosts[0].sleep = SleepTracker{true};
    _ksq_power_set_platform_mode(KSQ_PLATFORM_IDLE);
    _ksq_power_set_deep_idle_mode(0);
    _ksq_power_set_idle_timeout(0);
    story.clear();
    comes_back = false;
    keeps_state = true;
    others_are_ready = has_words = false;
    next_deadline = 0;
    on_callback_b = on_sleep = native_while_blocked = nullptr;
  }

  void enter(u32 state) {
    _ksq_power_request_local_state(state);
    _ksq_power_do_next();
    take_story();
  }
  std::string next() {
    _ksq_power_do_next();
    return take_story();
  }
};

TEST_F(PowerThreadTest, CallsCallbacksInReverseOrderWhenPowerIsReduced) {
  _ksq_power_request_local_state(KSQ_POWER_ON);
  EXPECT_EQ(next(), "a1>33 b1>33 ack33 ");
  _ksq_power_request_local_state(KSQ_POWER_QUIESCED);
  EXPECT_EQ(next(), "b33>32 a33>32 ack32 ");
  EXPECT_EQ(_ksq_power_local_state(), KSQ_POWER_QUIESCED);
}

TEST_F(PowerThreadTest, ReturnsToTheEarlierPowerStateAfterASleep) {
  enter(KSQ_POWER_ON);
  _ksq_power_request_local_state(KSQ_POWER_SLEEP_UNREACHABLE);
  EXPECT_THROW(_ksq_power_do_next(), PoweredDown);
  EXPECT_EQ(take_story(), "b33>3 a33>3 suspend3 save clean ack3 ");
  comes_back = true;
  EXPECT_EQ(next(), "b33>3 a33>3 suspend3 save hook2 resume3 a3>33 b3>33 ack33 ");
  EXPECT_EQ(_ksq_power_local_state(), KSQ_POWER_ON);
  EXPECT_EQ(_ksq_power.requested, KSQ_POWER_ON);
}

TEST_F(PowerThreadTest, PowersOffWithoutSavingTheCoresState) {
  enter(KSQ_POWER_ON);
  _ksq_power_request_local_state(KSQ_POWER_OFF);
  EXPECT_THROW(_ksq_power_do_next(), PoweredDown);
  EXPECT_EQ(take_story(), "b33>1 a33>1 suspend1 clean ack1 ");
}

TEST_F(PowerThreadTest, WakesBeforeItHandlesARequestMadeDuringSleep) {
  enter(KSQ_POWER_ON);
  _ksq_power_set_mode2();
  on_sleep = [] { _ksq_power_request_local_state(KSQ_POWER_QUIESCED); };
  _ksq_power_request_local_state(KSQ_POWER_SLEEP);
  EXPECT_EQ(next(), "b33>8 a33>8 suspend8 save clean ack8 wait hook2 resume8 a8>33 b8>33 ack33 ");
  EXPECT_EQ(next(), "b33>32 a33>32 ack32 ");
}

TEST_F(PowerThreadTest, SleepIsAbortedByMessagesOrPowerRequests) {
  enter(KSQ_POWER_ON);
  _ksq_power_set_mode2();
  const auto expect_awake_again = [&] {
    _ksq_power_request_local_state(KSQ_POWER_SLEEP);
    EXPECT_EQ(next(), "b33>8 a33>8 suspend8 save clean ack8 hook2 resume8 a8>33 b8>33 ack33 ");
  };
  has_words = true;
  expect_awake_again();
  has_words = false;
  on_callback_b = [] { _ksq_power_request_local_state(KSQ_POWER_ON); };
  expect_awake_again();
  on_callback_b = nullptr;
  _ksq_power_host_state_changed(0, KSQ_POWER_ON, nullptr);
  next();
  on_callback_b = [] {
    if (KSQ_power_remote_state() == KSQ_POWER_ON && !_ksq_power.changed_hosts)
      _ksq_power_host_state_changed(0, KSQ_POWER_SLEEP, nullptr);
  };
  expect_awake_again();
}

TEST_F(PowerThreadTest, IgnoresInvalidStates) {
  enter(KSQ_POWER_ON);
  for (const u32 state : {0u, 2u, 16u, 34u}) {
    _ksq_power_request_local_state(state);
    EXPECT_EQ(_ksq_power.requested, KSQ_POWER_ON) << state;
  }
}

TEST_F(PowerThreadTest, CallbackArgumentsShowWhetherRegistersAreLost) {
  static std::vector<std::string> told;
  const auto note_meaning = [](void*, const KSQ_power_change& change) {
    told.push_back(std::string(change.is_idle ? "idle " : "") + (change.loses_registers ? "registers " : "") +
                   (change.resets_session ? "agreements " : ""));
  };
  EXPECT_EQ(KSQ_power_register_callback(note_meaning, nullptr), KSQ_ST_OK);
  const auto expect_told = [](std::vector<std::string> expected) {
    EXPECT_EQ(std::exchange(told, {}), expected);
  };
  const auto sleep = [&](u32 state) {
    comes_back = true;
    enter(state);
  };
  enter(KSQ_POWER_ON);
  expect_told({"registers agreements "});
  sleep(KSQ_POWER_SLEEP);
  expect_told({"registers ", "registers "});
  sleep(KSQ_POWER_SLEEP_UNREACHABLE);
  expect_told({"registers agreements ", "registers agreements "});
  next();
  expect_told({"idle ", "idle "});
  keeps_state = false;
  next();
  expect_told({"idle registers ", "idle registers "});
  _ksq_power_set_platform_mode(KSQ_PLATFORM_IDLE_AS_SLEEP);
  next();
  expect_told({"idle registers ", "idle registers "});
  enter(KSQ_POWER_QUIESCED);
  expect_told({"agreements "});
  EXPECT_EQ(_ksq_power_unregister_callback(note_meaning), KSQ_ST_OK);
}

// Tests every path through the intermediate power states.
TEST_F(PowerThreadTest, ReportsTheBeginningAndEndOfASleep) {
  const auto note_sleep = [](void*, const KSQ_power_change& change) {
    if (change.begins_sleep) story += "sleeps ";
    if (change.ends_sleep) story += "wakes ";
  };
  for (const auto note : {note_a, note_b}) EXPECT_EQ(_ksq_power_unregister_callback(note), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_register_sleep_callback(note_sleep, nullptr), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_register_ap_callback(note_sleep, nullptr), KSQ_ST_OK);
  comes_back = true;
  const auto visit = [](std::initializer_list<u32> states) {
    std::string told;
    for (const u32 state : states) {
      _ksq_power_request_local_state(state);
      _ksq_power_do_next();
      for (const char* const word : {"sleeps ", "wakes "})
        if (story.find(word) != std::string::npos) told += word;
      take_story();
    }
    return told;
  };
  EXPECT_EQ(visit({KSQ_POWER_ON, KSQ_POWER_QUIESCED, KSQ_POWER_ON}), "");
  EXPECT_EQ(visit({KSQ_POWER_SLEEP}), "sleeps wakes ");
  EXPECT_EQ(visit({KSQ_POWER_QUIESCED, KSQ_POWER_SLEEP, KSQ_POWER_DEEP_SLEEP}), "sleeps ");
  EXPECT_EQ(visit({KSQ_POWER_ON}), "wakes ");

  const auto change_host_power = [&](u32 state) {
    _ksq_power_host_state_changed(0, state, nullptr);
    return next();
  };
  EXPECT_EQ(change_host_power(KSQ_POWER_ON), "wakes host-ack33 ");
  EXPECT_EQ(change_host_power(KSQ_POWER_QUIESCED), "host-ack32 ");
  EXPECT_EQ(change_host_power(KSQ_POWER_SLEEP), "sleeps host-ack8 ");
  EXPECT_EQ(change_host_power(KSQ_POWER_QUIESCED), "host-ack32 ");
  EXPECT_EQ(change_host_power(KSQ_POWER_ON), "wakes host-ack33 ");

  EXPECT_EQ(_ksq_power_unregister_callback(note_sleep), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_unregister_callback(note_sleep), KSQ_ST_OK);
  for (const auto note : {note_a, note_b}) EXPECT_EQ(KSQ_power_register_callback(note, nullptr), KSQ_ST_OK);
}

struct IdleCase {
  u32 mode;
  bool retention;
  const char* story;
};
TEST_F(PowerThreadTest, UsesTheIdleMethodThatTheImageSelected) {
  enter(KSQ_POWER_ON);
  constexpr IdleCase cases[] = {
      {KSQ_PLATFORM_IDLE, true, "b33>16 a33>16 suspend16 hook0 wait hook2 resume16 a16>33 b16>33 "},
      {KSQ_PLATFORM_IDLE, false, "b33>16 a33>16 suspend16 hook0 save wait hook2 resume16 a16>33 b16>33 "},
      {KSQ_PLATFORM_WAITS, false,
       "b33>16 a33>16 suspend16 hook1 platform-wait hook2 resume16 a16>33 b16>33 "},
      {KSQ_PLATFORM_IDLE_AS_SLEEP, true, "b33>8 a33>8 suspend8 hook0 wait hook2 resume8 a8>33 b8>33 "},
      {KSQ_PLATFORM_IDLE_AS_SLEEP, false, "b33>8 a33>8 suspend8 hook0 save wait hook2 resume8 a8>33 b8>33 "},
  };
  for (const IdleCase& c : cases) {
    _ksq_power_set_platform_mode(c.mode);
    keeps_state = c.retention;
    EXPECT_EQ(next(), c.story);
  }
}

TEST_F(PowerThreadTest, RepeatsNapsUntilThereIsWork) {
  enter(KSQ_POWER_ON);
  const auto nap = [] { return _ksq_power_nap(), take_story(); };
  EXPECT_EQ(nap(), "") << "callbacks want to know";
  for (const auto note : {note_a, note_b}) EXPECT_EQ(_ksq_power_unregister_callback(note), KSQ_ST_OK);
  int naps = 0;
  on_sleep = [&] {
    EXPECT_EQ(_ksq_power_state_being_entered(), KSQ_POWER_NAP);
    if (++naps == 2) _ksq_power_hold_update(true);
  };
  EXPECT_EQ(nap(), "nap hook0 wait hook2 back nap hook0 wait hook2 back ");
  EXPECT_EQ(_ksq_power_state_being_entered(), KSQ_POWER_ON);
  EXPECT_EQ(nap(), "") << "somebody holds the core awake";
  _ksq_power_hold_update(false);
  _ksq_power_set_idle_timeout(100);
  EXPECT_EQ(nap(), "") << "a timer call may be due soon";
  for (const auto note : {note_a, note_b}) EXPECT_EQ(KSQ_power_register_callback(note, nullptr), KSQ_ST_OK);
}

TEST_F(PowerThreadTest, CancelsIdlingIfWorkArrives) {
  enter(KSQ_POWER_ON);
  on_callback_b = [] { _ksq_power_hold_update(true); };
  EXPECT_EQ(next(), "b33>16 b16>33 ");
  EXPECT_EQ(_ksq_power_state_being_entered(), KSQ_POWER_ON);
  on_callback_b = nullptr;
  _ksq_power_hold_update(false);
  _ksq_power_hold_update(false);

  on_callback_b = [] { _ksq_power_request_local_state(KSQ_POWER_QUIESCED); };
  EXPECT_EQ(next(), "b33>16 a33>16 a16>33 b16>33 ");
  on_callback_b = nullptr;
  EXPECT_EQ(next(), "b33>32 a33>32 ack32 ");

  others_are_ready = true;
  EXPECT_EQ(next(), "b32>16 a32>16 a16>32 b16>32 ");
}

TEST_F(PowerThreadTest, StaysAwakeWhileAnyUserPreventsIdling) {
  enter(KSQ_POWER_ON);
  _ksq_power_hold_update(true);
  _ksq_power_hold_update(true);
  native_while_blocked = [] { _ksq_power_hold_update(false); };
  EXPECT_THROW(next(), Stopped);  // the thread stays blocked, since one hold remains
  EXPECT_EQ(next(), "");
  EXPECT_EQ(next().substr(0, 6), "b33>16");
  _ksq_power_hold_update(false);
  EXPECT_EQ(_ksq_power.holds, 0u);
}

TEST_F(PowerThreadTest, DoesNotIdleShortlyBeforeATimerCall) {
  enter(KSQ_POWER_ON);
  native_ticks = 0;
  _ksq_power_set_idle_timeout(100);
  next_deadline = 100;
  native_while_blocked = [] {
    native_ticks += _ksq_timer_us_to_ticks(100);
    ignore(_ksq_thread_wakeup_all(&_ksq_power));
  };
  EXPECT_EQ(next(), "");
  next_deadline = 201;
  EXPECT_EQ(next().substr(0, 6), "b33>16");
}

TEST_F(PowerThreadTest, FollowsTheHostsPowerState) {
  enter(KSQ_POWER_ON);
  const auto note_host = [](void* name, const KSQ_power_change& change) {
    note(static_cast<const char*>(name), change);
  };
  static char c[] = "c", d[] = "d", primary[] = "p";
  EXPECT_EQ(_ksq_power_register_ap_callback(note_host, c), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_register_ap_callback(note_host, d), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_set_primary_callback(0, note_host, primary), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_register_route_callback(1, note_host, c), KSQ_ST_NOT_FOUND);

  _ksq_power_request_local_state(KSQ_POWER_QUIESCED);
  _ksq_power_host_state_changed(0, KSQ_POWER_ON, nullptr);
  // The host's change is reported before the coprocessor's own.
  EXPECT_EQ(next(), "p1>33 c1>33 d1>33 p33>33 host-ack33 ");
  EXPECT_EQ(KSQ_power_remote_state(), KSQ_POWER_ON);
  EXPECT_THROW(_ksq_power_host_state_changed(0, KSQ_POWER_ON, nullptr), Stopped);
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON}) _ksq_power_host_state_changed(0, state, nullptr);
  // The host has reverted its sleep at once.
  EXPECT_EQ(next(), "p33>33 c33>33 d33>33 p33>33 host-ack33 ");
  _ksq_power_host_state_changed(1, KSQ_POWER_ON, nullptr);
  EXPECT_EQ(next(), "b33>32 a33>32 ack32 ");
}

TEST_F(PowerThreadTest, HasHighPriorityOnlyWhileThereIsWork) {
  _ksq_power_request_local_state(KSQ_POWER_ON);
  EXPECT_EQ(native_priority, kPowerThreadPriority);
  on_callback_b = [] { _ksq_power_host_state_changed(0, KSQ_POWER_ON, nullptr); };
  next();
  EXPECT_EQ(native_priority, kPowerThreadPriority);
  next();
  EXPECT_EQ(native_priority, 0u);
}

// Here all callbacks are registered with _ksq_power_register_sleep_callback.
TEST_F(PowerThreadTest, SleepCallbacksAreCalledOnlyIfTheCoresStateIsLost) {
  enter(KSQ_POWER_ON);
  for (const auto note : {note_a, note_b}) {
    EXPECT_EQ(_ksq_power_unregister_callback(note), KSQ_ST_OK);
    EXPECT_EQ(_ksq_power_register_sleep_callback(note, nullptr), KSQ_ST_OK);
  }
  on_sleep = [] { EXPECT_EQ(_ksq_power_state_being_entered(), KSQ_POWER_NAP); };
  EXPECT_EQ(next(), "suspend16 hook0 wait hook2 resume16 ");
  EXPECT_EQ(_ksq_power_state_being_entered(), KSQ_POWER_ON);
  keeps_state = false;
  EXPECT_EQ(next(), "b33>16 a33>16 suspend16 hook0 save wait hook2 resume16 a16>33 b16>33 ");
  keeps_state = true;

  // A request raises the thread's priority, even if it is cancelled. The thread then runs before other threads that are
  // ready, and must lower its priority instead of napping.
  _ksq_power_request_local_state(KSQ_POWER_QUIESCED);
  _ksq_power_request_local_state(KSQ_POWER_ON);
  EXPECT_EQ(native_priority, kPowerThreadPriority);
  others_are_ready = true;
  EXPECT_EQ(next(), "");
  EXPECT_EQ(native_priority, 0u);

  for (const auto note : {note_a, note_b}) {
    EXPECT_EQ(_ksq_power_unregister_callback(note), KSQ_ST_OK);
    EXPECT_EQ(KSQ_power_register_callback(note, nullptr), KSQ_ST_OK);
  }
}

TEST_F(PowerThreadTest, DoesNotCallRemovedCallbacks) {
  const auto c = [](void*, const KSQ_power_change&) { story += "c "; };
  EXPECT_EQ(KSQ_power_register_callback(c, nullptr), KSQ_ST_OK);
  EXPECT_EQ(KSQ_power_register_callback(nullptr, nullptr), KSQ_ST_INVALID);
  EXPECT_EQ(_ksq_power_unregister_callback(c), KSQ_ST_OK);
  EXPECT_EQ(_ksq_power_unregister_callback(c), KSQ_ST_NOT_FOUND);
  _ksq_power_request_local_state(KSQ_POWER_ON);
  EXPECT_EQ(next(), "a1>33 b1>33 ack33 ");
}
}  // namespace
