#include <gtest/gtest.h>

#include <vector>

#include "kernel/core/interrupts.h"
#include "kernel/devices/method_run.h"
#include "kernel/native/clock.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/accounts.h"

namespace {
bool interrupt_is_pending;
}
bool _ksq_is_irq_pending() { return interrupt_is_pending; }

namespace {
ContextRunTimes accounting[2];
_ksq_thread threads[2];

struct Listener : KSQ_dev_handle {
  KSQ_status control(u32 selector, u64, void*) {
    EXPECT_EQ(selector, 12u);
    EXPECT_TRUE(KSQ_are_interrupts_enabled());
    ++calls;
    return KSQ_ST_OK;
  }
  int calls = 0;
};
const KSQ_dev_method kListenerMethods[] = {method<&Listener::control>};

struct PulvoTest : testing::Test {
  PulvoTest() {
    native_ticks = 1000;
    for (u32 id = 0; id < 2; ++id) {
      threads[id].id = accounting[id].context = id;
      threads[id].accounting = &accounting[id];
    }
  }
  ~PulvoTest() {
    KSQ_pulvo_trace_buffer_enable(nullptr, 0);
    _ksq_pulvo_set_listener(nullptr, 0);
  }

  void run(u32 id, u64 microseconds) {
    _ksq_current_threads[0] = &threads[id];
    _ksq_pulvo_transition_context(kToThread, true, false);
    pass(microseconds);
  }
  void pass(u64 microseconds) { native_ticks += microseconds * 24; }
};

TEST_F(PulvoTest, ReportsTheTimeOfEachContext) {
  EXPECT_EQ(KSQ_pulvo_get_ticks(KSQ_PULVO_EXECUTION, 0), 0u);
  run(0, 10);
  run(1, 5);
  run(0, 1);
  const u32 token = KSQ_disable_interrupts();
  pass(3);
  KSQ_restore_interrupts(token);
  EXPECT_EQ(KSQ_pulvo_get_time(KSQ_PULVO_EXECUTION, 0), 14u);
  EXPECT_EQ(KSQ_pulvo_get_ticks(KSQ_PULVO_EXECUTION), 14u * 24) << "of the running thread";
  EXPECT_EQ(KSQ_pulvo_get_time(KSQ_PULVO_INTERRUPTS), 3u);
  EXPECT_EQ(KSQ_pulvo_get_time(KSQ_PULVO_FAST_INTERRUPTS), 0u);
  EXPECT_EQ(KSQ_pulvo_get_time(KSQ_PULVO_EXECUTION, 1), 5u);
}

// Thread switches and interrupts update the accounts through different functions, depending on whether there is a
// trace.
TEST_F(PulvoTest, MeasuresTheSameTimesWithAndWithoutTracing) {
  constexpr u32 kContexts[] = {0, 1, kInterruptContext, kExceptionContext};
  constexpr u64 kTimes[] = {10 + 20, 40, 3, 0}, kCounts[] = {0, 1, 1, 1};
  u32 buffer[64];
  _ksq_pulvo_account(true);
  for (const u32 words : {0, 64}) {
    SCOPED_TRACE(words);
    KSQ_pulvo_trace_buffer_enable(buffer, words);
    run(0, 0);
    u64 ticks[4], counts[4];
    for (int i = 0; i < 4; ++i) _ksq_pulvo_read_accounting(kContexts[i], false, &ticks[i], &counts[i]);

    pass(10);
    if (words)
      _ksq_pulvo_interrupt_began();
    else
      _ksq_accounts.enter_context(&_ksq_accounts.interrupt, native_ticks);
    pass(3);
    if (words)
      _ksq_pulvo_interrupt_ended();
    else
      _ksq_accounts.return_to_thread(native_ticks);
    pass(20);
    _ksq_current_threads[0] = &threads[1];
    if (words)
      _ksq_pulvo_switched(&threads[1]);
    else
      _ksq_accounts.begin_thread_period(&threads[1], native_ticks);
    pass(40);

    for (int i = 0; i < 4; ++i) {
      u64 ticks_now, count;
      _ksq_pulvo_read_accounting(kContexts[i], false, &ticks_now, &count);
      EXPECT_EQ(ticks_now - ticks[i], kTimes[i] * 24) << kContexts[i];
      EXPECT_EQ(count - counts[i], kCounts[i]) << kContexts[i];
    }
  }
}

TEST_F(PulvoTest, ExcludesTheCoresSleepFromExecutionTime) {
  u32 buffer[64];
  _ksq_pulvo_account(true);
  for (const u32 words : {0, 64}) {
    SCOPED_TRACE(words);
    KSQ_pulvo_trace_buffer_enable(buffer, words);
    run(0, 0);
    const auto used = [](u32 context) { return KSQ_pulvo_get_time(KSQ_PULVO_EXECUTION, context); };
    const u64 awake = used(0), asleep = used(kSleepContext),
              masked = KSQ_pulvo_get_time(KSQ_PULVO_INTERRUPTS, 0);
    pass(5);
    _ksq_pulvo_interrupt_timing_start(true);
    pass(2);
    _ksq_pulvo_fall_asleep(native_ticks);
    pass(100);
    _ksq_pulvo_wake(native_ticks);
    pass(1);
    EXPECT_EQ(used(0) - awake, 5u + 2 + 1);
    EXPECT_EQ(used(kSleepContext) - asleep, 100u);
    EXPECT_EQ(KSQ_pulvo_get_time(KSQ_PULVO_INTERRUPTS, 0) - masked, 2u);
  }
}

TEST_F(PulvoTest, InterruptThatEndsSleepIsNotCountedAsThreadTime) {
  _ksq_pulvo_account(true);
  run(0, 0);
  const u32 contexts[] = {kSleepContext, kLowPowerContext, kInterruptContext, 0};
  u64 ticks[4], counts[4], ticks_now, count;
  for (int i = 0; i < 4; ++i) _ksq_pulvo_read_accounting(contexts[i], false, &ticks[i], &counts[i]);
  _ksq_pulvo_fall_asleep(native_ticks);
  pass(100);
  interrupt_is_pending = true;
  _ksq_pulvo_wake(native_ticks);
  interrupt_is_pending = false;
  _ksq_accounts.enter_context(&_ksq_accounts.interrupt, native_ticks);
  pass(3);
  _ksq_accounts.return_to_thread(native_ticks);
  constexpr u64 kTimes[] = {100, 0, 3, 0}, kCounts[] = {1, 1, 1, 0};
  for (int i = 0; i < 4; ++i) {
    _ksq_pulvo_read_accounting(contexts[i], false, &ticks_now, &count);
    EXPECT_EQ(ticks_now - ticks[i], kTimes[i] * 24) << contexts[i];
    EXPECT_EQ(count - counts[i], kCounts[i]) << contexts[i];
  }
}

TEST_F(PulvoTest, NotifiesTheReaderWhenTheTraceHasNewEntries) {
  u32 buffer[16], words[16];
  Listener listener;
  listener.methods = kListenerMethods;
  KSQ_pulvo_trace_buffer_enable(buffer, std::size(buffer));
  _ksq_pulvo_set_listener(&listener, 4);
  KSQ_pulvo_trace_buffer_add_user_string("abcdef");  // writes a sync, a head, the time and two words of text
  EXPECT_EQ(listener.calls, 1);
  {
    const InterruptGuard masked;
    KSQ_pulvo_trace_buffer_add_user_string("another text");
    EXPECT_EQ(listener.calls, 1) << "he could not be woken now";
  }
  _ksq_pulvo_notify_listener();  // the kernel also calls this after every interrupt
  EXPECT_EQ(listener.calls, 2);

  const PulvoChunk piece = _ksq_pulvo_read_words(words);
  EXPECT_GT(piece.count, 8u);
  EXPECT_FALSE(piece.was_full);
  EXPECT_EQ(_ksq_pulvo_read_words(words).count, 0u);
  KSQ_pulvo_trace_buffer_add_user_string("a text that is too long for the buffer, which keeps its end");
  EXPECT_TRUE(_ksq_pulvo_read_words(words).was_full);
}
}  // namespace

void _ksq_arch_switch_to(ThreadFrame*, u64) {}
u32 _ksq_thread_list_size = 2;
_ksq_thread* _ksq_thread_from_id(u32 id) { return id < 2 ? &threads[id] : nullptr; }
_ksq_thread* _ksq_current_threads[1] = {&threads[0]};
