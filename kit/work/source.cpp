#include "kit/work/source.h"

#include "kernel/devices/interrupt_lines.h"

WorkloopEventSource::~WorkloopEventSource() {
  if (line_ != kNoInterrupt) _ksq_interrupt_detach(line_);
  _ksq_timer_event_source_cancel(&record_);
  _ksq_event_source_detach(&record_);
}

void WorkloopEventSource::attach_interrupt(u32 line, KSQ_interrupt_handler handler, void* context) {
  line_ = line;
  if (line != kNoInterrupt) KSQ_interrupt_attach(line, handler, context);
}

void WorkloopEventSource::set_enabled(bool on) {
  _ksq_event_source_set_enabled(&record_, on);
  set_interrupt_enabled(on);
}
