// A run loop is a thread that runs the actions of its event sources, one after the other: the next one begins when the one
// before has ended, even if that waits for another run loop. Whatever belongs to one run loop needs no lock. Others reach it
// by signalling one of its sources, from anywhere, also from interrupt handlers, or by giving it something to do.
//
// Waiting goes one way. Whom others wait for does not wait for them, so the main run loop, which all need, waits for nobody.
#pragma once
#include <new>
#include <utility>

#include "hub/framework/run_loops/event_source.h"
#include "hub/framework/time.h"

// Something to be done once on some run loop. It must stay where it is until then.
struct RunLoopTask {
  void (*function)(RunLoopTask& task);
  RunLoopTask* next = nullptr;
};

class RunLoop : public KSQ_workloop {
 public:
  // Without a stack it gets one from the heap. There are guard pages around it. What cannot be created or added stops the
  // image.
  void init(const char* name, void* stack, u64 stack_size, u32 priority);
  static RunLoop* create(const char* name, void* stack, u64 stack_size, u32 priority);

  void addEventSource(KSQ_event_source& source);
  void removeEventSource(KSQ_event_source& source) { _ksq_workloop_remove_event_source(this, &source); }

  // Now if this is the caller's run loop, else later; in order.
  void run(RunLoopTask& task);
  template <typename Function>
  void run(Function function);
  // The same, and returns when it is done. Two run loops that call each other stop the image, whether they meet or not.
  template <typename Function>
  void call(Function function);

  // Serves events until the condition holds, which one of them brings about. Only while the image starts: nothing else is
  // begun within an action.
  template <typename Condition>
  void runUntil(Condition holds) {
    while (!holds()) {
      _ksq_workloop_run(this, true);
      if (!holds()) await_event();
    }
  }

  bool isCurrent() const { return _ksq_event_source_on_current_thread(this); }
  static RunLoop& getCurrent();    // the main one on a thread that has none
  static RunLoop* ofThisThread();  // null on such a thread

 private:
  bool run_task();
  void await_event();
  void expect_call();  // by the run loop of this thread
  bool has_called(const RunLoop& other) const;

  RunLoop* next_ = nullptr;   // of all that there are
  u64 bit_ = 1, called_ = 0;  // its own, and of those that it has ever waited for
  RunLoopEventSource has_tasks_{};
  _ksq_lock lock_;  // guards the tasks
  RunLoopTask* first_task_ = nullptr;
  RunLoopTask** last_link_ = &first_task_;
};

// On it services are started, and all run that have none of their own.
extern RunLoop HMX_main_runloop;

// What one thread waits for and another one brings about.
class Outcome {
 public:
  void set();  // once; then this may be gone
  void wait();

 private:
  volatile bool is_set_ = false;
};

template <typename Function>
void RunLoop::run(Function function) {
  if (isCurrent()) return function();
  struct Posted : RunLoopTask {
    explicit Posted(Function&& function) : RunLoopTask{run}, function(std::move(function)) {}
    static void run(RunLoopTask& task) {
      Posted& posted = static_cast<Posted&>(task);
      posted.function();
      delete &posted;
    }
    Function function;
  };
  run(*static_cast<RunLoopTask*>(new Posted(std::move(function))));
}

template <typename Function>
void RunLoop::call(Function function) {
  if (isCurrent()) return function();
  struct Call : RunLoopTask {
    explicit Call(Function& function) : RunLoopTask{run}, function(function) {}
    static void run(RunLoopTask& task) {
      Call& call = static_cast<Call&>(task);
      call.function();
      call.outcome.set();
    }
    Function& function;
    Outcome outcome;
  } call(function);
  expect_call();
  run(static_cast<RunLoopTask&>(call));
  call.outcome.wait();
}
