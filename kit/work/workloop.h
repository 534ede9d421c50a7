// Threads on which services run. A workloop runs the actions of its event sources one after the other. Other threads
// must enter the gate of the workloop to access the same data.
//
//   service.getWorkloop()->runAction([&] { ... });  // runs on this thread, while the workloop waits
//
// A thread must not wait for other threads while it holds the gate, except with `sleep`, which leaves the gate
// meanwhile.
#pragma once
#include "common/io_status.h"
#include "kit/objects/object.h"
#include "kit/work/gate.h"

class ZLKEventSourceBase;

constexpr u64 kKitStackSize = 16384;
constexpr u32 kKitThreadPriority = 15;

// Converts a status of the kernel to that of services.
constexpr IoStatus io_status(KSQ_status status) {
  if (status == KSQ_ST_OK) return IoStatus::ok;
  if (status == KSQ_ST_TIMED_OUT) return IoStatus::timed_out;
  return IoStatus{status | 0xE0C0'0000u};
}

class ZLKWorkloop : public ZLKObject, public Gate {
  KIT_CLASS(ZLKWorkloop, ZLKObject);

 public:
  ZLKWorkloop(const char* name, u64 stack_size, u32 priority);
  ~ZLKWorkloop() override { _ksq_workloop_destroy(this); }
  // If the stack size is 0, the calling thread becomes the thread of the workloop and must call `run`.
  static Ref<ZLKWorkloop> create(const char* name, u64 stack_size = kKitStackSize,
                                 u32 priority = kKitThreadPriority) {
    return make<ZLKWorkloop>(name, stack_size, priority);
  }

  bool onThread() const { return _ksq_event_source_on_current_thread(this); }

  IoStatus addEventSource(Ref<ZLKEventSourceBase> source);  // holds a reference to the source
  void removeEventSource(ZLKEventSourceBase& source);
  // For callers that are in the gate of another workloop, `caller`. If the source's action is still running, this
  // function waits until it has ended. Since the action may have to enter the gate of `caller`, the function leaves
  // that gate while it waits.
  void removeEventSource(ZLKEventSourceBase& source, ZLKWorkloop& caller);

  // Called in the gate. Timeouts are in microseconds.
  IoStatus sleep(const void* event, u64 timeout = 0);  // 0: no limit
  static void wakeup(const void* event, bool one = false) { ignore(_ksq_workloop_wakeup(event, one)); }

  // Runs an action that may open the gate while it sleeps. Other actions with the same flag wait until it is complete.
  template <typename Action>
  auto runExclusiveAction(bool& is_running, Action action) {
    return runAction([&] {
      while (is_running) ignore(sleep(&is_running));
      is_running = true;
      const auto result = action();
      is_running = false;
      wakeup(&is_running);
      return result;
    });
  }

  KSQ_workloop& getKernelWorkloop() { return *this; }
  void run() { _ksq_workloop_run(this, false); }
};
