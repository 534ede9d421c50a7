// Threads on which services work. A workloop runs the actions of its event sources one after the other; whoever else
// touches what they use enters the workloop's gate for it.
//
//   service.getWorkloop()->runAction([&] { ... });  // on this thread, while the workloop waits
//
// The gate may be entered again by its holder. Nobody waits for another thread while he holds it, except by `sleep`,
// which gives it up meanwhile.
#pragma once
#include "common/io_status.h"
#include "kernel/threads/workloop.h"
#include "kit/objects/object.h"

class ZLKEventSourceBase;

constexpr u64 kKitStack = 16384;
constexpr u32 kKitPriority = 15;

// What services answer for a status of the kernel.
constexpr IoStatus io_status(KSQ_status status) {
  if (status == KSQ_ST_OK) return IoStatus::ok;
  if (status == KSQ_ST_TIMED_OUT) return IoStatus::timed_out;
  return IoStatus{status | 0xE0C0'0000u};
}

class ZLKWorkloop : public ZLKObject {
  KIT_CLASS(ZLKWorkloop, ZLKObject);

 public:
  explicit ZLKWorkloop(KSQ_workloop& workloop) : workloop_(workloop) {}  // which outlives the object
  ~ZLKWorkloop() override;
  static Ref<ZLKWorkloop> create(const char* name, u64 stack_size = kKitStack, u32 priority = kKitPriority);

  template <typename Action>
  auto runAction(Action action) {
    const GateGuard gate(workloop_);
    return action();
  }
  bool inGate() const { return KSQ_workloop_in_gate(&workloop_); }
  bool onThread() const { return _ksq_event_source_on_current_thread(&workloop_); }

  IoStatus addEventSource(Ref<ZLKEventSourceBase> source);  // holds it from now on
  void removeEventSource(ZLKEventSourceBase& source);

  // In the gate. Time-outs are microseconds.
  IoStatus sleep(const void* event, u64 timeout = 0);  // 0: without limit
  static void wakeup(const void* event, bool one = false) { ignore(_ksq_workloop_wakeup(event, one)); }

  KSQ_workloop& getKernelWorkloop() { return workloop_; }
  void run() { _ksq_workloop_run(&workloop_, false); }  // on the calling thread, for `main`

 private:
  KSQ_workloop& workloop_;
  bool is_own_ = false;
};
