// Member functions that run on a workloop, inside its gate, when something happens. The sources are members of the object
// whose functions they call.
#pragma once
#include <type_traits>

#include "display/library/workloop.h"

namespace GXV {

class UPEventSource {
 public:
  UPEventSource(const UPEventSource&) = delete;

  bool enable();   // what was signalled before is done now
  bool disable();  // signals are dropped meanwhile
  bool isEnabled() const { return _ksq_event_source_is_enabled(&source_); }
  KSQ_event_source& kernelEventSource() { return source_; }

 protected:
  explicit UPEventSource(KSQ_event_source& source) : source_(source) {}
  ~UPEventSource() { _ksq_event_source_detach(&source_); }

 private:
  KSQ_event_source& source_;
};

// An interrupt, or any thread that triggers it:
//
//   interrupt_.init<&UPPipe::int_handler, &UPPipe::int_filter>(*this, workloop, kFrameLine);
//
// The filter runs in interrupt context and says whether there is something to do. Then the line stays masked until the
// action has run.
class UPInterruptEventSource : public UPEventSource {
 public:
  static constexpr u32 kNoLine = 0;

  UPInterruptEventSource() : UPEventSource(source_) {}
  ~UPInterruptEventSource();

  template <auto action, auto filter = nullptr, typename Owner>
  void init(Owner& owner, KSQ_workloop& workloop, u32 line = kNoLine) {
    if constexpr (!std::is_null_pointer_v<decltype(filter)>)
      filter_ = [](void* object) -> bool { return (static_cast<Owner*>(object)->*filter)(); };
    start(&owner, call_member<action, Owner>, workloop, line);
  }
  void trigger();  // from anywhere
  bool enable();
  bool disable();

 private:
  void start(void* owner, u32 (*action)(void*), KSQ_workloop& workloop, u32 line);
  static u32 run(void* source);

  KSQ_event_source source_{};
  void* owner_ = nullptr;
  u32 (*action_)(void*) = nullptr;
  bool (*filter_)(void*) = nullptr;
  u32 line_ = kNoLine;
};

// A time that has come.
class UPTimerEventSource : public UPEventSource {
 public:
  UPTimerEventSource() : UPEventSource(source_) {}
  ~UPTimerEventSource() { cancel(); }

  template <auto action, typename Owner>
  void init(Owner& owner, KSQ_workloop& workloop) {
    _ksq_timer_event_source_init(&source_, call_member<action, Owner>, &owner);
    KSQ_require(_ksq_workloop_add_event_source(&workloop, &source_));
  }
  GXVStatus setTimeoutUS(u32 microseconds);
  GXVStatus setTimeoutMS(u32 milliseconds) { return setTimeoutUS(milliseconds * 1000); }
  GXVStatus setDeadline(u64 ticks);  // GXV_INVALID if that is over
  void cancel() { _ksq_timer_event_source_cancel(&source_); }

 private:
  KSQ_timer_event_source source_{};
};

}  // namespace GXV
