#include "kit/work/interrupt_source.h"

#include "kernel/exceptions/interrupts.h"

ZLKInterruptEventSource::ZLKInterruptEventSource(Action action, Filter filter, u32 line)
    : ZLKEventSource(std::move(action)), filter_(std::move(filter)), line_(line) {
  KSQ_interrupt_attach(line, handle, this);
}

ZLKInterruptEventSource::~ZLKInterruptEventSource() { _ksq_interrupt_detach(line_); }

void ZLKInterruptEventSource::enable() {
  ignore(KSQ_interrupt_enable(line_));
  ZLKEventSource::enable();
}

void ZLKInterruptEventSource::disable() {
  ignore(KSQ_interrupt_disable(line_));
  ZLKEventSource::disable();
}

void ZLKInterruptEventSource::handle(void* context) {
  auto* const source = static_cast<ZLKInterruptEventSource*>(context);
  if (source->filter_()) ignore(source->signal());
}
