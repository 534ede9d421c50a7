// What a workloop reacts to: once after any number of signals it runs the source's action on its thread, in its gate. The
// signal comes from any thread, from an interrupt, or when a time is over.
//
// This is the base of the sources that are members of the object whose functions they call
// (display/library/event_source.h), and of those that services hold as objects with actions of their own
// (event_source.h).
#pragma once
#include "kernel/exceptions/interrupts.h"
#include "kernel/threads/workloop.h"

class Source {
 public:
  static constexpr u32 kNoLine = 0;

  Source(const Source&) = delete;
  bool isEnabled() const { return record_.enabled; }

 protected:
  Source() = default;
  ~Source();

  void init(u32 (*action)(void*), void* context) { _ksq_timer_event_source_init(&record_, action, context); }
  void attach_line(u32 line, KSQ_interrupt_handler handler, void* context);
  void set_enabled(bool on);  // and its line
  void set_line_enabled(bool on) const {
    if (line_ != kNoLine) ignore(on ? KSQ_interrupt_enable(line_) : KSQ_interrupt_disable(line_));
  }

  KSQ_timer_event_source record_{};

 private:
  u32 line_ = kNoLine;
};
