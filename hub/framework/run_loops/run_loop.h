// A run loop is a thread that runs the actions of its event sources, one after the other. Whatever belongs to one run
// loop needs no lock. Others reach it by signalling one of its sources, from anywhere, also from interrupt handlers, or
// by giving it something to do.
//
// An action may ask another run loop and wait for the answer. Its own one goes on meanwhile with other events and with
// what it is asked itself, so two may ask each other: what the action knew of its state may have changed afterwards. But
// nothing begins again before it has ended, and a host's command begins when the one before has ended. So no stack grows
// with what comes in at once.
#pragma once
#include <new>
#include <utility>

#include "hub/framework/run_loops/event_source.h"
#include "hub/framework/time.h"

// Something to be done once on some run loop. It must stay where it is until then.
struct RunLoopTask {
  // Whether it begins while the run loop waits in the middle of something.
  enum Kind : u8 {
    question,  // at once: somebody waits for it
    event,     // one after the other
    command,   // of a host: not before that has ended
  };

  void (*function)(RunLoopTask& task);
  Kind kind = event;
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
  // The same, and returns when it is done.
  template <typename Function>
  void call(Function function);

  // Waits until the condition holds. Who makes it hold on another thread wakes the run loop.
  template <typename Condition>
  void runUntil(Condition holds) {
    const bool waited = std::exchange(is_waiting_, true);
    while (!holds()) {
      _ksq_workloop_run(this, true);
      if (!run_task() && !holds()) await_event();
    }
    is_waiting_ = waited;
    if (first_task_) has_tasks_.signal();  // a command
  }

  void give_way();  // within something long: events have their turn

  bool is_current() const { return _ksq_event_source_on_current_thread(this); }
  static RunLoop& getCurrent();      // the main one on a thread that has none
  static RunLoop* of_this_thread();  // null on such a thread

 private:
  bool run_task();
  RunLoopTask* take_task();
  bool may_begin(const RunLoopTask& task) const;
  void await_event();

  RunLoop* next_ = nullptr;  // of all that there are
  bool is_waiting_ = false, is_in_event_ = false;
  RunLoopEventSource has_tasks_{};
  _ksq_lock lock_;  // guards the tasks
  RunLoopTask* first_task_ = nullptr;
  RunLoopTask** last_link_ = &first_task_;
};

// On it services are started, and all run that have none of their own.
extern RunLoop HMX_main_runloop;

// What one thread waits for and another one brings about, or the same one on its run loop.
class Outcome {
 public:
  void set();   // once; then this may be gone
  void wait();  // by the thread that made it

 private:
  RunLoop* const waiting_ = RunLoop::of_this_thread();
  volatile bool is_set_ = false;
};

template <typename Function>
void RunLoop::run(Function function) {
  if (is_current()) return function();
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
  if (is_current()) return function();
  struct Call : RunLoopTask {
    explicit Call(Function& function) : RunLoopTask{run, question}, function(function) {}
    static void run(RunLoopTask& task) {
      Call& call = static_cast<Call&>(task);
      call.function();
      call.outcome.set();
    }
    Function& function;
    Outcome outcome;
  } call(function);
  run(static_cast<RunLoopTask&>(call));
  call.outcome.wait();
}
