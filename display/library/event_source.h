// Event sources (kit/work/source.h) that are members of an object and call its functions
#pragma once
#include <type_traits>

#include "display/library/workloop.h"
#include "kit/work/source.h"

namespace GXV {

class UPEventSource : public WorkloopEventSource {
 public:
  // If an event was signalled before `disable` but not handled yet, it is handled now.
  bool enable() {
    set_enabled(true);
    return true;
  }
  // Until `enable` is called, events are not handled, and new signals are lost.
  bool disable() {
    set_enabled(false);
    return true;
  }
  KSQ_event_source& kernelEventSource() { return record_; }

 protected:
  void start(u32 (*action)(void*), void* context, KSQ_workloop& workloop) {
    WorkloopEventSource::init(action, context);
    KSQ_require(_ksq_workloop_add_event_source(&workloop, &record_));
  }
};

// An event that is triggered by an interrupt or by any thread:
//
//   interrupt_.init<&UPPipe::int_handler, &UPPipe::int_filter>(*this, workloop, kFrameLine);
//
// The filter runs in interrupt context and returns whether the action must run. Then the interrupt line stays masked
// until the action has run.
class UPInterruptEventSource : public UPEventSource {
 public:
  template <auto action, auto filter = nullptr, typename Owner>
  void init(Owner& owner, KSQ_workloop& workloop, u32 line = kNoInterrupt) {
    if constexpr (!std::is_null_pointer_v<decltype(filter)>)
      filter_ = [](void* object) -> bool { return (static_cast<Owner*>(object)->*filter)(); };
    start(&owner, call_member<action, Owner>, workloop, line);
  }
  void trigger();  // may be called from any context

 private:
  void start(void* owner, u32 (*action)(void*), KSQ_workloop& workloop, u32 line);
  static u32 run(void* source);

  void* owner_ = nullptr;
  u32 (*action_)(void*) = nullptr;
  bool (*filter_)(void*) = nullptr;
};

// An event that is triggered at a given time
class UPTimerEventSource : public UPEventSource {
 public:
  template <auto action, typename Owner>
  void init(Owner& owner, KSQ_workloop& workloop) {
    start(call_member<action, Owner>, &owner, workloop);
  }
  GXVStatus set_timeout_us(u32 microseconds);
  GXVStatus set_timeout_ms(u32 milliseconds) { return set_timeout_us(milliseconds * 1000); }
  GXVStatus set_deadline(u64 ticks);  // returns GXV_INVALID if the time has already passed
  void cancel() { _ksq_timer_event_source_cancel(&record_); }
};

}  // namespace GXV
