#include "kernel/threads/workloop.h"

#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "kernel/native/clock.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"
#include "kernel/native/timers.h"

namespace {
struct Source : KSQ_event_source {
  explicit Source(std::function<u32()> run, u8 urgency = 15) : run(std::move(run)) {
    _ksq_event_source_init(
        this, [](void* self) { return static_cast<Source*>(self)->run(); }, this);
    priority = urgency;
  }
  ~Source() { _ksq_event_source_detach(this); }
  std::function<u32()> run;
};

class Workloop : public testing::Test {
 protected:
  // Higher than the test thread's priority, so a signalled source runs at once.
  static constexpr u32 kPriority = 20;

  static void SetUpTestSuite() { native_start_threads(); }
  void SetUp() override {
    ASSERT_EQ(KSQ_workloop_create(&loop_, "loop", nullptr, 256, kPriority), KSQ_ST_OK);
  }
  void TearDown() override {
    _ksq_workloop_destroy(&loop_);
    EXPECT_FALSE(native_is_timer_pending());
  }

  void add(KSQ_event_source& source) {
    ASSERT_EQ(_ksq_workloop_add_event_source(&loop_, &source), KSQ_ST_OK);
  }
  auto note(char what) {
    return [this, what] {
      ran_ += what;
      return 0u;
    };
  }

  KSQ_workloop loop_;
  std::string ran_;
};

TEST_F(Workloop, RunsSourcesInTheOrderOfPriority) {
  // Whenever the source `by` runs, it signals all others.
  struct Case {
    std::vector<u8> priorities;  // of sources a, b and so on
    char by;
    std::string order;
  };
  const Case cases[] = {
      {{15, 15, 15}, 'a', "abc"}, {{15, 15, 15}, 'b', "bca"},      {{15, 20, 10}, 'a', "abc"},
      {{15, 20, 10}, 'c', "cba"}, {{10, 15, 15, 20}, 'b', "bdca"}, {{15, 15, 14}, 'b', "bac"},
      {{20, 15, 15}, 'a', "abc"},
  };
  for (const auto& [priorities, by, order] : cases) {
    std::deque<Source> sources;
    const auto run = [&](char name) {
      ran_ += name;
      for (u32 i = 0; name == by && i < sources.size(); ++i)
        if (i != static_cast<u32>(by - 'a')) ignore(_ksq_event_source_signal(&sources[i]));
      return 0u;
    };
    for (char name = 'a'; const u8 priority : priorities) {
      sources.emplace_back([&run, name] { return run(name); }, priority);
      add(sources.back());
      ++name;
    }
    EXPECT_EQ(_ksq_event_source_signal(&sources[by - 'a']), KSQ_ST_OK);
    EXPECT_EQ(std::exchange(ran_, ""), order);
    sources.clear();
    loop_.in_priority_order = false;  // reset for the next case
  }
}

TEST_F(Workloop, RepeatsEventHandlersThatReturnTrue) {
  Source source([&, left = 3]() mutable {
    ran_ += 'a';
    return --left > 0;
  });
  add(source);
  {
    const GateGuard gate(loop_);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
    EXPECT_EQ(ran_, "");
  }
  EXPECT_EQ(ran_, "aaa");
}

TEST_F(Workloop, KeepsSignalsUntilTheSourceIsEnabledAndAttached) {
  Source source(note('a'));
  _ksq_event_source_set_enabled(&source, false);
  EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_NOT_READY);
  _ksq_event_source_set_enabled(&source, true);
  add(source);
  EXPECT_EQ(ran_, "");
  _ksq_event_source_detach(&source);

  EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
  add(source);
  EXPECT_EQ(ran_, "a");

  {
    const GateGuard gate(loop_);
    EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
    _ksq_event_source_set_enabled(&source, false);
  }
  EXPECT_EQ(ran_, "a");
  _ksq_event_source_set_enabled(&source, true);
  EXPECT_EQ(ran_, "aa");
}

TEST_F(Workloop, ASourceBelongsToOneWorkloop) {
  KSQ_workloop other;
  ASSERT_EQ(KSQ_workloop_create(&other, "other", nullptr, 256, kPriority), KSQ_ST_OK);
  Source source(note('a'));
  add(source);
  EXPECT_EQ(_ksq_workloop_add_event_source(&other, &source), KSQ_ST_EXISTS);
  _ksq_workloop_remove_event_source(&other, &source);
  EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
  EXPECT_EQ(ran_, "a");
  _ksq_workloop_destroy(&other);
}

// A source on the heap that may be freed while its action runs. The sanitizer reports any access afterwards.
template <typename Action>
KSQ_event_source* make_source(Action& action) {
  KSQ_event_source* const source = new KSQ_event_source;
  _ksq_event_source_init(
      source, [](void* context) { return (*static_cast<Action*>(context))(), 1u; },
      const_cast<std::remove_const_t<Action>*>(&action));
  return source;
}
void remove_and_free(KSQ_event_source* source) {
  _ksq_event_source_detach(source);
  delete source;
}

TEST_F(Workloop, ASourceMayRemoveAndFreeItself) {
  KSQ_event_source* first;
  const auto free_first = [&] { remove_and_free(first); };
  first = make_source(free_first);
  Source second(note('b'));
  add(*first);
  add(second);
  {
    const GateGuard gate(loop_);
    ignore(_ksq_event_source_signal(first));
    ignore(_ksq_event_source_signal(&second));
  }
  EXPECT_EQ(ran_, "b");
}

// The action of `outer` runs the workloop, and thereby the action of `inner`, which removes `outer`.
TEST_F(Workloop, AnEventHandlerCanRunOtherPendingHandlers) {
  KSQ_event_source* outer;
  Source inner([&] {
    remove_and_free(outer);
    ran_ += 'i';
    return 0u;
  });
  const auto run_twice = [&] {
    ignore(_ksq_event_source_signal(&inner));
    for (int i = 0; i < 2; ++i) _ksq_workloop_run(&loop_, true);
    ran_ += 'o';
  };
  outer = make_source(run_twice);
  add(*outer);
  add(inner);
  EXPECT_EQ(_ksq_event_source_signal(outer), KSQ_ST_OK);
  EXPECT_EQ(ran_, "io");
}

// The workloop's own thread has a lower priority than the test and never gets to run the source.
TEST_F(Workloop, AnyThreadInTheGateMayRunPendingActions) {
  KSQ_workloop loop;
  ASSERT_EQ(KSQ_workloop_create(&loop, "lower", nullptr, 256, kTestThreadPriority - 2), KSQ_ST_OK);
  Source source(note('a'));
  ASSERT_EQ(_ksq_workloop_add_event_source(&loop, &source), KSQ_ST_OK);
  {
    const GateGuard outer(loop), inner(loop);
    native_start_thread(kTestThreadPriority - 1, [&] {
      const GateGuard gate(loop);
      ignore(_ksq_event_source_signal(&source));
    });
    _ksq_workloop_run(&loop, true);
    EXPECT_EQ(ran_, "a");
    EXPECT_TRUE(KSQ_workloop_in_gate(&loop));
    EXPECT_EQ(loop.depth, 2u);
  }
  _ksq_workloop_destroy(&loop);
}

TEST_F(Workloop, SleepingThreadReleasesTheGate) {
  int event;
  _ksq_thread* const sleeper = native_start_thread(30, [&] {
    const GateGuard outer(loop_), inner(loop_);
    EXPECT_EQ(_ksq_workloop_sleep(&loop_, &event), KSQ_ST_OK);
    EXPECT_TRUE(KSQ_workloop_in_gate(&loop_));
    EXPECT_EQ(loop_.depth, 2u);
    ran_ += 's';
  });
  Source source(note('a'));
  add(source);
  EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
  EXPECT_FALSE(KSQ_workloop_in_gate(&loop_));
  EXPECT_EQ(ran_, "a");
  {
    const GateGuard gate(loop_);
    EXPECT_EQ(_ksq_workloop_wakeup(&event, 0), KSQ_ST_OK);
    EXPECT_EQ(KSQ_thread_set_attribute(sleeper, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
    EXPECT_EQ(ran_, "a") << "nobody gets through a closed gate";
  }
  EXPECT_EQ(ran_, "as");
  EXPECT_EQ(_ksq_workloop_wakeup(&event, 0), KSQ_ST_NOTHING_TO_DO);
  EXPECT_THROW(ignore(_ksq_workloop_sleep(&loop_, &event)), Stopped);
}

TEST_F(Workloop, SleepTimesOut) {
  int event;
  const GateGuard gate(loop_);
  const u64 start = native_ticks;
  EXPECT_EQ(_ksq_workloop_sleep_timeout(&loop_, &event, 300), KSQ_ST_TIMED_OUT);
  EXPECT_EQ(native_ticks - start, 300u * 24);
  EXPECT_TRUE(KSQ_workloop_in_gate(&loop_));
  native_start_thread(3, [&] { EXPECT_EQ(_ksq_workloop_wakeup(&event, 1), KSQ_ST_OK); });
  EXPECT_EQ(_ksq_workloop_sleep_timeout(&loop_, &event, 300), KSQ_ST_OK);
}

TEST_F(Workloop, RunsTheActionsOfTimersAndInterrupts) {
  KSQ_timer_event_source timer;
  const auto count = [](void* runs) {
    ++*static_cast<u32*>(runs);
    return 0u;
  };
  u32 runs = 0;
  _ksq_timer_event_source_init(&timer, count, &runs);
  add(timer);
  EXPECT_EQ(_ksq_timer_event_source_arm(&timer, 100, true), KSQ_ST_OK);
  KSQ_scheduler_pause(350);
  EXPECT_EQ(runs, 3u);
  EXPECT_EQ(_ksq_timer_event_source_arm(&timer, 100, false), KSQ_ST_OK);
  KSQ_scheduler_pause(350);
  EXPECT_EQ(runs, 4u);
  EXPECT_EQ(_ksq_timer_event_source_arm(nullptr, 100, false), KSQ_ST_INVALID);

  KSQ_interrupt_event_source source;
  EXPECT_EQ(_ksq_interrupt_event_source_init(&source, nullptr, nullptr), KSQ_ST_INVALID);
  ASSERT_EQ(_ksq_interrupt_event_source_init(&source, count, &runs), KSQ_ST_OK);
  add(source);
  native_run_as_interrupt([&] {
    source.trigger(source.argument);
    EXPECT_EQ(runs, 4u);
  });
  EXPECT_EQ(runs, 5u);
  _ksq_event_source_detach(&timer);
  _ksq_event_source_detach(&source);
}

TEST_F(Workloop, ProcessesAllEntriesOfAQueueAfterOneSignal) {
  KSQ_queue_event_source source;
  u64 entry;
  std::vector<u64> served;
  const auto serve = [](void* entry, void* served) {
    static_cast<std::vector<u64>*>(served)->push_back(*static_cast<u64*>(entry));
  };
  ASSERT_EQ(_ksq_queue_event_source_init(&source, 4, &entry, serve, &served), KSQ_ST_OK);
  add(source);
  for (const u64 next : {7, 8, 9}) EXPECT_EQ(KSQ_queue_add(&source.queue, &next), KSQ_ST_OK);
  EXPECT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
  EXPECT_EQ(served, (std::vector<u64>{7, 8, 9}));
  _ksq_event_source_detach(&source);
  KSQ_queue_destroy(&source.queue);
}

TEST_F(Workloop, MeasuresTheTimeOfEachRun) {
  Source source([] { return KSQ_scheduler_pause(40), 0u; });
  KSQ_event_timing timing{};
  _ksq_event_source_attach_timing(&source, &timing);
  add(source);
  for (u32 runs = 1; runs <= 2; ++runs) {
    ignore(_ksq_event_source_signal(&source));
    KSQ_scheduler_pause(1000);
    EXPECT_EQ(timing.runs, runs);
    EXPECT_EQ(timing.total, 40 * runs);
    EXPECT_EQ(timing.last_end - timing.last_start, 40u);
  }
}
}  // namespace
