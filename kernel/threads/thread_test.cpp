#include "kernel/threads/thread.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

#include "kernel/native/clock.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"
#include "kernel/native/timers.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/terminator.h"

namespace {
constexpr u32 kPriority = 20;
constexpr u64 kStack = 256;

void wait(void*) { KSQ_scheduler_pause(1000); }

u64 attribute(_ksq_thread* thread, u32 attribute) {
  u64 value = 0;
  EXPECT_EQ(KSQ_thread_get_attribute(thread, attribute, &value), KSQ_ST_OK) << attribute;
  return value;
}

class Thread : public testing::Test {
 protected:
  static void SetUpTestSuite() { native_start_threads(); }
  void TearDown() override { KSQ_scheduler_pause(10'000); }
};

TEST_F(Thread, RejectsInvalidArguments) {
  alignas(16) static u8 stack[2 * kStack];
  struct Case {
    void* stack;
    u64 size;
    u32 priority;
  };
  const Case refused[] = {
      {nullptr, kStack, 0},           {nullptr, kStack, 63},          {nullptr, kStack + 8, kPriority},
      {stack + 8, kStack, kPriority}, {stack, kStack + 1, kPriority}, {nullptr, 0, kPriority},
  };
  for (const auto& [base, size, priority] : refused)
    EXPECT_EQ(KSQ_thread_create("refused", wait, nullptr, base, size, priority), nullptr);
  EXPECT_THROW(KSQ_thread_create("no entry", nullptr, nullptr, nullptr, kStack, kPriority), Stopped);

  _ksq_thread* const thread = KSQ_thread_create("thread", wait, nullptr, stack, sizeof stack, kPriority);
  ASSERT_TRUE(thread);
  EXPECT_EQ(attribute(thread, KSQ_THREAD_IDENTITY), reinterpret_cast<u64>(thread));
  EXPECT_EQ(attribute(thread, KSQ_THREAD_STACK_BASE), reinterpret_cast<u64>(stack));
  EXPECT_EQ(attribute(thread, KSQ_THREAD_STACK_SIZE), sizeof stack);
  EXPECT_EQ(attribute(thread, KSQ_THREAD_STACK_USED), 0u);
  EXPECT_EQ(attribute(thread, KSQ_THREAD_BASE_PRIORITY), kPriority);
  EXPECT_EQ(attribute(thread, KSQ_THREAD_PRIORITY), kPriority);
  EXPECT_EQ(attribute(thread, KSQ_THREAD_STATE), KSQ_THRSTATE_BLOCKED);
  EXPECT_NE(attribute(thread, KSQ_THREAD_WAIT_OBJECT), 0u);
  EXPECT_STREQ(reinterpret_cast<const char*>(attribute(thread, KSQ_THREAD_NAME)), "thread");
  EXPECT_EQ(_ksq_thread_from_id(KSQ_thread_get_id_from_thread_pointer(thread)), thread);

  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_MODE, 2), KSQ_ST_OK);
  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_MODE, 3), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_BASE_PRIORITY, 3), KSQ_ST_INVALID);
  EXPECT_THROW(ignore(KSQ_thread_set_attribute(KSQ_THREAD_INIT_THREAD, KSQ_THREAD_MODE, 1)), Stopped);
}

TEST_F(Thread, IsSuspendedAndResumed) {
  u32 steps = 0;
  _ksq_thread* const thread = native_start_thread(kPriority, [&] {
    for (int i = 0; i < 2; ++i) {
      ++steps;
      EXPECT_EQ(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED), KSQ_ST_OK);
    }
  });
  EXPECT_EQ(steps, 1u);
  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
  EXPECT_EQ(steps, 2u);
  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);

  _ksq_thread* const lower = native_start_thread(kTestThreadPriority - 1, [&] { ++steps; });
  EXPECT_EQ(KSQ_thread_set_attribute(lower, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED), KSQ_ST_OK);
  KSQ_scheduler_pause(100);
  EXPECT_EQ(steps, 2u);
  EXPECT_EQ(KSQ_thread_set_attribute(lower, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
  KSQ_scheduler_pause(100);
  EXPECT_EQ(steps, 3u);
}

TEST_F(Thread, AbortedPauseCancelsItsTimer) {
  bool has_paused = false;
  _ksq_thread* const thread = native_start_thread(kPriority, [&] {
    KSQ_scheduler_pause(1000);
    has_paused = true;
  });
  EXPECT_EQ(KSQ_thread_set_attribute(thread, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
  EXPECT_TRUE(has_paused);
  EXPECT_FALSE(native_is_timer_pending());
}

// The event occurs after the thread has announced its wait and before it blocks.
TEST_F(Thread, DoesNotBlockIfTheAwaitedEventHasOccurred) {
  int event;
  for (const auto wake : {_ksq_thread_wakeup_one, _ksq_thread_wakeup_all}) {
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(&event)));
    native_run_as_interrupt([&] { EXPECT_EQ(wake(&event), KSQ_ST_OK); });
    EXPECT_EQ(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED), KSQ_ST_OK);
    EXPECT_EQ(wake(&event), KSQ_ST_NOTHING_TO_DO);
  }
}

TEST_F(Thread, CanBeJoined) {
  static std::vector<u32> ended;
  ended.clear();
  KSQ_thread_exit_callback callback{
      [](u32 id, void* argument) { static_cast<std::vector<u32>*>(argument)->push_back(id); }, &ended};
  const u32 attributes[] = {KSQ_THREAD_EXIT_CALLBACK, KSQ_THREAD_SCHEDULING, KSQ_THREAD_CORE};
  const u64 values[] = {reinterpret_cast<u64>(&callback), 1, ~u64{0}};
  for (const u32 priority : {kTestThreadPriority - 1, kPriority, 62u}) {
    std::deque<_ksq_thread*> threads;
    for (int i = 0; i < 10; ++i)
      threads.push_back(KSQ_thread_create_with_attributes("ends", wait, nullptr, nullptr, kStack, priority, 3,
                                                          attributes, values));
    std::vector<u32> expected;
    for (_ksq_thread* const thread : threads) {
      ASSERT_TRUE(thread);
      expected.push_back(thread->id);
    }
    for (_ksq_thread* const thread : threads) EXPECT_EQ(KSQ_thread_join(thread), KSQ_ST_OK);
    EXPECT_EQ(std::exchange(ended, {}), expected);
    for (const u32 id : expected) EXPECT_EQ(_ksq_thread_from_id(id), nullptr);
  }
  const u32 unknown[] = {77};
  EXPECT_FALSE(KSQ_thread_create_with_attributes("refused", wait, nullptr, nullptr, kStack, kPriority, 1,
                                                 unknown, values));
}

TEST_F(Thread, CanBeJoinedAgainAfterAnAbortedJoin) {
  KSQ_status outcome = KSQ_ST_OK;
  _ksq_thread* const paused = KSQ_thread_create("", wait, nullptr, nullptr, kStack, kPriority);
  _ksq_thread* const joiner = native_start_thread(kPriority, [&] { outcome = KSQ_thread_join(paused); });
  EXPECT_EQ(KSQ_thread_set_attribute(joiner, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
  EXPECT_EQ(outcome, KSQ_ST_WAIT_ABORTED);

  const u32 id = paused->id;
  EXPECT_EQ(KSQ_thread_join(paused), KSQ_ST_OK);
  EXPECT_EQ(_ksq_thread_from_id(id), nullptr) << "it can be joined by another thread now";
}

// The terminator frees ended threads and their thread-specific values. If its priority were higher than that of an
// ending thread, it would run before that thread is suspended, and would have to wait. An ending thread therefore
// raises its own priority.
TEST_F(Thread, MemoryIsFreedAsSoonAsTheThreadEnds) {
  const u64 start = native_ticks;
  _ksq_thread* const thread = native_start_thread(kTestThreadPriority - 1, [] {
    tss_t key = 0;
    while (key < 4) ASSERT_EQ(tss_create(&key), thrd_success);
    EXPECT_EQ(tss_set(key, &key), KSQ_ST_OK);
    EXPECT_EQ(tss_get(key), &key);
  });
  EXPECT_EQ(KSQ_thread_join(thread), KSQ_ST_OK);
  EXPECT_EQ(native_ticks, start);
}

// Moves _ksq_terminator_source, whose action frees ended threads, to another workloop.
TEST_F(Thread, CleanupOfEndedThreadsCanMoveToAnotherWorkloop) {
  static KSQ_workloop loop;  // never destroyed, since it also frees the threads of the following tests
  ASSERT_EQ(KSQ_workloop_create(&loop, "loop", nullptr, kStack, kPriority), KSQ_ST_OK);
  _ksq_event_source_detach(&_ksq_terminator_source);
  EXPECT_DEATH(native_start_thread(kPriority, [] {}), "KSQ_ST_OK == st");
  ASSERT_EQ(_ksq_workloop_add_event_source(&loop, &_ksq_terminator_source), KSQ_ST_OK);

  const auto suspend = [](void*) {
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
  };
  _ksq_thread* const thread = KSQ_thread_create("suspended", suspend, nullptr, nullptr, kStack, kPriority);
  const u32 id = thread->id;
  EXPECT_EQ(_ksq_terminator_enqueue(thread), KSQ_ST_OK);
  EXPECT_EQ(KSQ_thread_join(thread), KSQ_ST_OK);
  EXPECT_EQ(_ksq_thread_from_id(id), nullptr);
}

// The test owns a lock for which `lender` waits, so it has inherited `lender`'s priority. A thread with a slightly
// lower priority can therefore only run after `lender`'s wait was aborted.
TEST_F(Thread, AbortedLockWaitEndsPriorityInheritance) {
  for (const KSQ_thread_state state : {KSQ_THRSTATE_RUNNABLE, KSQ_THRSTATE_ENDED}) {
    _ksq_lock lock;
    bool has_run = false;
    EXPECT_EQ(KSQ_lock_lock(&lock), KSQ_ST_OK);
    const auto wait_for_lock = [](void* wanted) { ignore(KSQ_lock_lock(static_cast<_ksq_lock*>(wanted))); };
    _ksq_thread* const lender = KSQ_thread_create("", wait_for_lock, &lock, nullptr, kStack, kPriority);
    native_start_thread(kPriority - 1, [&] { has_run = true; });
    EXPECT_FALSE(has_run);
    EXPECT_EQ(KSQ_thread_set_attribute(lender, KSQ_THREAD_STATE, state), KSQ_ST_OK);
    EXPECT_TRUE(has_run);
    EXPECT_EQ(KSQ_lock_unlock(&lock), KSQ_ST_OK);
    if (state == KSQ_THRSTATE_ENDED) {
      EXPECT_EQ(_ksq_terminator_enqueue(lender), KSQ_ST_OK);
    }
  }
}

TEST_F(Thread, StopsTheImageIfItBlocksWhilePreemptionIsDisabled) {
  _ksq_semaphore semaphore;
  {
    const PreemptionGuard guard;
    EXPECT_THROW(ignore(KSQ_semaphore_wait(&semaphore)), Stopped);
  }
  native_interrupts_enabled = false;
  EXPECT_THROW(ignore(KSQ_semaphore_wait(&semaphore)), Stopped);
  EXPECT_THROW(native_start_thread(kPriority, [] {}), Stopped);
  native_interrupts_enabled = true;
  _ksq_reschedule();
  native_run_as_interrupt([] {
    _ksq_lock lock;
    EXPECT_THROW(ignore(KSQ_lock_lock(&lock)), Stopped);
  });
}

TEST_F(Thread, IsNotPreemptedWhilePreemptionIsDisabled) {
  u32 steps = 0;
  {
    const PreemptionGuard outer;
    {
      const PreemptionGuard inner;
      native_start_thread(kPriority, [&] { ++steps; });
    }
    native_run_as_interrupt([] {});
    EXPECT_EQ(steps, 0u);
  }
  EXPECT_EQ(steps, 1u);
}
}  // namespace
