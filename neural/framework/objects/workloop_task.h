// Work that any thread or interrupt handler can request, and that a workloop's thread performs:
//
//   void Mill::grind();
//   WorkloopTask<Mill, &Mill::grind> grinding_{workloop_, *this};
//   channel.set_listener(grinding_.request, &grinding_);
#pragma once
#include "kernel/assert.h"
#include "kernel/threads/workloop.h"

struct Workloop : KSQ_workloop {
  Workloop(const char* name, u32 priority, u64 stack_size) {
    KSQ_require(KSQ_workloop_create(this, name, nullptr, stack_size, priority));
  }
};

template <typename Owner, void (Owner::*work)()>
class WorkloopTask {
 public:
  WorkloopTask(KSQ_workloop& workloop, Owner& owner) {
    _ksq_event_source_init<work>(&source_, &owner);
    KSQ_require(_ksq_workloop_add_event_source(&workloop, &source_));
  }
  WorkloopTask(const WorkloopTask&) = delete;

  static void request(void* task) {
    ignore(_ksq_event_source_signal(&static_cast<WorkloopTask*>(task)->source_));
  }

 private:
  KSQ_event_source source_{};
};
