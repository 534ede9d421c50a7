// Threads on which services work. A workloop runs the actions of its event sources one after the other; whoever else
// touches what they use enters the workloop's gate for it.
//
//   service.getWorkloop()->runAction([&] { ... });  // on this thread, while the workloop waits
//
// Nobody waits for another thread while he holds the gate, except by `sleep`, which gives it up meanwhile.
#pragma once
#include "common/io_status.h"
#include "kit/objects/object.h"
#include "kit/work/gate.h"

class ZLKEventSourceBase;

constexpr u64 kKitStack = 16384;
constexpr u32 kKitPriority = 15;

// What services answer for a status of the kernel.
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
  // Without a stack it is the calling thread that becomes the workloop's, and calls `run`.
  static Ref<ZLKWorkloop> create(const char* name, u64 stack_size = kKitStack, u32 priority = kKitPriority) {
    return make<ZLKWorkloop>(name, stack_size, priority);
  }

  bool onThread() const { return _ksq_event_source_on_current_thread(this); }

  IoStatus addEventSource(Ref<ZLKEventSourceBase> source);  // holds it from now on
  void removeEventSource(ZLKEventSourceBase& source);
  // The same for callers in another gate, which the source's action may need. They give it up until the action has ended.
  void removeEventSource(ZLKEventSourceBase& source, ZLKWorkloop& caller);

  // In the gate. Time-outs are microseconds.
  IoStatus sleep(const void* event, u64 timeout = 0);  // 0: without limit
  static void wakeup(const void* event, bool one = false) { ignore(_ksq_workloop_wakeup(event, one)); }

  KSQ_workloop& getKernelWorkloop() { return *this; }
  void run() { _ksq_workloop_run(this, false); }
};
