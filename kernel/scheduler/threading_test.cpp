// Runs random programs on the kernel and on a model that follows one rule: the runnable thread with the highest
// priority runs; among equal ones, the thread that has waited longest.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "kernel/native/processor.h"
#include "kernel/threads/semaphore.h"

namespace {
constexpr u32 kThreads = 4, kObjects = 2, kSteps = 12;
constexpr u32 kPriorityCount[] = {10, 20, 20, 30};

struct Step {
  enum Kind {
    yield,
    lock,
    unlock,
    wait,
    signal,
    signal_from_interrupt,
    sleep,
    wake_one,
    wake_all,
    set_priority
  };
  Kind kind;
  u32 object;
  u32 priority = 0;  // for set_priority, where `object` is a thread
};
using Program = std::vector<Step>;

struct Position {
  u32 thread, step;
  bool operator==(const Position&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Position& position) {
  return out << "thread " << position.thread << " step " << position.step;
}
using Trace = std::vector<Position>;

// A thread holds at most one lock at a time, so there are no deadlocks.
Program random_program(std::mt19937& random) {
  const auto below = [&](u32 limit) { return static_cast<u32>(random() % limit); };
  Program program;
  bool holds = false;
  u32 held = 0;
  while (program.size() < kSteps) {
    Step step{static_cast<Step::Kind>(below(Step::set_priority + 1)), below(kObjects)};
    if (step.kind == Step::lock || step.kind == Step::unlock) {
      step = {holds ? Step::unlock : Step::lock, holds ? held : step.object};
      holds = !holds;
      held = step.object;
    } else if (step.kind == Step::set_priority) {
      step = {step.kind, below(kThreads), kPriorityCount[below(std::size(kPriorityCount))]};
    }
    program.push_back(step);
  }
  if (holds) program.push_back({Step::unlock, held});
  return program;
}

// Steps with which the test wakes threads whenever all of them are blocked.
constexpr Step kRescue[] = {{Step::signal, 0}, {Step::signal, 1}, {Step::wake_all, 0}, {Step::wake_all, 1}};

class Model {
 public:
  explicit Model(const std::vector<Program>& programs) {
    for (u32 i = 0; i < kThreads; ++i) {
      threads_.push_back({i, programs[i], kPriorityCount[i], kPriorityCount[i]});
      make_ready(threads_.back());
    }
  }

  Trace run() {
    for (u32 rescue = 0; std::ranges::any_of(threads_, [](auto& thread) { return thread.state != done; });) {
      if (Thread* const thread = best(ready, 0)) {
        const u32 step = thread->next++;
        if (step == thread->program.size()) {
          thread->state = done;
          continue;
        }
        trace_.push_back({thread->id, step});
        execute(thread, thread->program[step]);
      } else {
        execute(nullptr, kRescue[rescue++ % std::size(kRescue)]);
      }
    }
    return trace_;
  }

 private:
  enum State { ready, waits_for_lock, waits_for_signal, sleeps, done };
  struct Thread {
    u32 id;
    Program program;
    u32 base, priority;
    u32 next = 0;
    State state = ready;
    u32 object = 0;
    u64 since = 0;  // when it began to wait for the processor or for `object`
  };

  Thread* best(State state, u32 object) {
    Thread* best = nullptr;
    for (Thread& thread : threads_) {
      if (thread.state != state || (state != ready && thread.object != object)) continue;
      const auto rank = [](const Thread& thread) { return std::pair(thread.priority, ~thread.since); };
      if (!best || rank(thread) > rank(*best)) best = &thread;
    }
    return best;
  }

  void make_ready(Thread& thread) { queue_up(thread, ready, 0); }
  void queue_up(Thread& thread, State state, u32 object) {
    thread.state = state;
    thread.object = object;
    thread.since = ++now_;
  }

  void update_priority(Thread& thread) {
    u32 priority = thread.base;
    for (const Thread& waiter : threads_)
      if (waiter.state == waits_for_lock && owners_[waiter.object] == &thread)
        priority = std::max(priority, waiter.priority);
    if (priority == thread.priority) return;
    thread.priority = priority;
    if (thread.state == ready || thread.state == waits_for_signal) thread.since = ++now_;
  }

  void execute(Thread* self, const Step& step) {
    switch (step.kind) {
      case Step::yield: return make_ready(*self);
      case Step::lock:
        if (!owners_[step.object]) {
          owners_[step.object] = self;
        } else {
          queue_up(*self, waits_for_lock, step.object);
          update_priority(*owners_[step.object]);
        }
        return;
      case Step::unlock:
        owners_[step.object] = best(waits_for_lock, step.object);
        if (owners_[step.object]) make_ready(*owners_[step.object]);
        return update_priority(*self);
      case Step::wait:
        if (!std::exchange(signalled_[step.object], false)) queue_up(*self, waits_for_signal, step.object);
        return;
      case Step::signal:
      case Step::signal_from_interrupt:
        if (Thread* const waiter = best(waits_for_signal, step.object))
          make_ready(*waiter);
        else
          signalled_[step.object] = true;
        return;
      case Step::sleep: return queue_up(*self, sleeps, step.object);
      case Step::wake_one:
        if (Thread* const sleeper = best(sleeps, step.object)) make_ready(*sleeper);
        return;
      case Step::wake_all: {
        std::vector<Thread*> sleepers;
        for (Thread& thread : threads_)
          if (thread.state == sleeps && thread.object == step.object) sleepers.push_back(&thread);
        std::ranges::sort(sleepers, {}, &Thread::since);
        for (Thread* const sleeper : sleepers) make_ready(*sleeper);
        return;
      }
      case Step::set_priority: {
        Thread& thread = threads_[step.object];
        thread.base = step.priority;
        update_priority(thread);
        if (thread.state == waits_for_lock) update_priority(*owners_[thread.object]);
        return;
      }
    }
  }

  std::vector<Thread> threads_;
  std::array<Thread*, kObjects> owners_{};
  std::array<bool, kObjects> signalled_{};
  u64 now_ = 0;
  Trace trace_;
};

// Runs the programs on the kernel, for the comparison with the model.
class Kernel {
 public:
  explicit Kernel(const std::vector<Program>& programs) : programs_(programs) {}

  Trace run() {
    {
      const PreemptionGuard guard;
      for (u32 i = 0; i < kThreads; ++i) {
        bodies_[i] = {this, i};
        threads_[i] = KSQ_thread_create("body", run_body, &bodies_[i], nullptr, 256, kPriorityCount[i]);
      }
    }
    for (u32 rescue = 0; done_ < kThreads;) execute(kRescue[rescue++ % std::size(kRescue)]);
    ignore(_ksq_thread_wakeup_all(&done_));
    return trace_;
  }

 private:
  struct Body {
    Kernel* kernel;
    u32 id;
  };
  static void run_body(void* argument) {
    const auto [kernel, id] = *static_cast<Body*>(argument);
    const Program& program = kernel->programs_[id];
    for (u32 step = 0; step < program.size(); ++step) {
      kernel->trace_.push_back({id, step});
      kernel->execute(program[step]);
    }
    ++kernel->done_;
    sleep(&kernel->done_);  // stays alive, since other threads may still set this thread's priority
  }

  static void sleep(const void* event) {
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(event)));
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
  }

  void execute(const Step& step) {
    const u32 object = step.object;
    switch (step.kind) {
      case Step::yield: return KSQ_thread_yield();
      case Step::lock: EXPECT_EQ(KSQ_lock_lock(&locks_[object]), KSQ_ST_OK); return;
      case Step::unlock: EXPECT_EQ(KSQ_lock_unlock(&locks_[object]), KSQ_ST_OK); return;
      case Step::wait: EXPECT_EQ(KSQ_semaphore_wait(&semaphores_[object]), KSQ_ST_OK); return;
      case Step::signal: return ignore(KSQ_semaphore_signal(&semaphores_[object]));
      case Step::signal_from_interrupt:
        return native_run_as_interrupt([&] { ignore(KSQ_semaphore_signal(&semaphores_[object])); });
      case Step::sleep: return sleep(&events_[object]);
      case Step::wake_one: return ignore(_ksq_thread_wakeup_one(&events_[object]));
      case Step::wake_all: return ignore(_ksq_thread_wakeup_all(&events_[object]));
      case Step::set_priority: return _ksq_thread_set_base_priority(threads_[object], step.priority);
    }
  }

  const std::vector<Program>& programs_;
  std::array<_ksq_thread*, kThreads> threads_{};
  std::array<Body, kThreads> bodies_;
  std::array<_ksq_lock, kObjects> locks_;
  std::array<_ksq_semaphore, kObjects> semaphores_;
  std::array<char, kObjects> events_;
  u32 done_ = 0;
  Trace trace_;
};

TEST(Threads, AreScheduledLikeTheModel) {
  native_start_threads();
  for (u32 seed = 0; seed < 3000; ++seed) {
    std::mt19937 random(seed);
    std::vector<Program> programs(kThreads);
    for (Program& program : programs) program = random_program(random);
    ASSERT_EQ(Kernel(programs).run(), Model(programs).run()) << "seed " << seed;
  }
}
}  // namespace
