// A run loop is a thread that executes the actions of its event sources one after another. Data that is only used on
// one run loop needs no lock. Other contexts, including interrupt handlers, can signal an event source or pass a task
// to the run loop.
//
// An action can call another run loop and wait for the result. During that time its own run loop continues with other
// events and with calls from other run loops, so two run loops can call each other. The action has to expect that its
// state has changed after such a call. But an event is not started again before it has ended, and a host's command
// waits for the previous command. This limits the use of the stack.
#pragma once
#include <new>
#include <utility>

#include "hub/framework/run_loops/event_source.h"
#include "hub/framework/time.h"

// A task that is executed once on a run loop. It must stay valid until then.
struct RunLoopTask {
  // Determines when the task can start if another action of the run loop is waiting in runUntil().
  enum Kind : u8 {
    synchronous_call,  // starts immediately, because a thread waits for the result
    event,             // starts after the previous event
    command,           // a command of a host; starts after the previous command
  };

  void (*function)(RunLoopTask& task);
  Kind kind = event;
  RunLoopTask* next = nullptr;
};

class RunLoop : public KSQ_workloop {
 public:
  // Creates the run loop. If `stack` is null, a stack with guard pages around it is allocated from the heap. The image
  // stops if the run loop cannot be created, or a source cannot be added.
  void init(const char* name, void* stack, u64 stack_size, u32 priority);
  static RunLoop* create(const char* name, void* stack, u64 stack_size, u32 priority);

  void addEventSource(KSQ_event_source& source);
  void removeEventSource(KSQ_event_source& source) { _ksq_workloop_remove_event_source(this, &source); }

  // Runs the task immediately if this is the caller's run loop, otherwise later; tasks are executed in order.
  void run(RunLoopTask& task);
  template <typename Function>
  void run(Function function);
  // Runs the function like `run`, but returns when the function has returned.
  template <typename Function>
  void call(Function function);

  // Waits until the condition is true. A thread that changes the condition has to wake the run loop.
  template <typename Condition>
  void runUntil(Condition holds) {
    const bool waited = std::exchange(is_waiting_, true);
    while (!holds()) {
      _ksq_workloop_run(this, true);
      if (!run_task() && !holds()) await_event();
    }
    is_waiting_ = waited;
    if (first_task_) has_tasks_.signal();  // runs the tasks that were not allowed to start during the wait
  }

  void run_pending_events();  // lets other events run during a long action

  bool is_current() const { return _ksq_event_source_on_current_thread(this); }
  static RunLoop& getCurrent();         // returns the main run loop if the thread has no run loop
  static RunLoop* of_current_thread();  // returns null on a thread without a run loop

 private:
  bool run_task();
  RunLoopTask* remove_next_task();
  bool may_begin(const RunLoopTask& task) const;
  void await_event();

  RunLoop* next_ = nullptr;  // next run loop of the image
  bool is_waiting_ = false, is_in_event_ = false;
  RunLoopEventSource has_tasks_{};
  _ksq_lock lock_;  // protects the tasks
  RunLoopTask* first_task_ = nullptr;
  RunLoopTask** last_link_ = &first_task_;
};

// Services are started on this run loop, and use it unless they have their own.
extern RunLoop HMX_main_runloop;

// Lets a thread wait for an event that another thread, or its own run loop, signals.
class Completion {
 public:
  void set();   // must be called once; the object may be destroyed immediately afterwards
  void wait();  // must be called on the thread that created the object

 private:
  RunLoop* const waiting_ = RunLoop::of_current_thread();
  volatile bool is_set_ = false;
};

template <typename Function>
void RunLoop::run(Function function) {
  if (is_current()) return function();
  struct PostedFunction : RunLoopTask {
    explicit PostedFunction(Function&& function) : RunLoopTask{run}, function(std::move(function)) {}
    static void run(RunLoopTask& task) {
      PostedFunction& posted = static_cast<PostedFunction&>(task);
      posted.function();
      delete &posted;
    }
    Function function;
  };
  run(*static_cast<RunLoopTask*>(new PostedFunction(std::move(function))));
}

template <typename Function>
void RunLoop::call(Function function) {
  if (is_current()) return function();
  struct Call : RunLoopTask {
    explicit Call(Function& function) : RunLoopTask{run, synchronous_call}, function(function) {}
    static void run(RunLoopTask& task) {
      Call& call = static_cast<Call&>(task);
      call.function();
      call.outcome.set();
    }
    Function& function;
    Completion outcome;
  } call(function);
  run(static_cast<RunLoopTask&>(call));
  call.outcome.wait();
}
