// An event source of a workloop. After one or more signals, the workloop runs the action of the source once, on its
// thread and in its gate. Signals come from any thread, from an interrupt or from a timer.
//
// This is the base class of sources that are members of another object (display/library/event_source.h) and of sources
// that services hold as objects (event_source.h).
#pragma once
#include "kernel/devices/interrupt_lines.h"
#include "kernel/threads/workloop.h"

class WorkloopEventSource {
 public:
  static constexpr u32 kNoInterrupt = 0;

  WorkloopEventSource(const WorkloopEventSource&) = delete;
  bool isEnabled() const { return record_.enabled; }

 protected:
  WorkloopEventSource() = default;
  ~WorkloopEventSource();

  void init(u32 (*action)(void*), void* context) { _ksq_timer_event_source_init(&record_, action, context); }
  void attach_interrupt(u32 line, KSQ_interrupt_handler handler, void* context);
  void set_enabled(bool on);  // also enables or disables its interrupt line
  void set_interrupt_enabled(bool on) const {
    if (line_ != kNoInterrupt) ignore(on ? KSQ_interrupt_enable(line_) : KSQ_interrupt_disable(line_));
  }

  KSQ_timer_event_source record_{};

 private:
  u32 line_ = kNoInterrupt;
};
