#include "kit/work/interrupt_source.h"

ZLKInterruptEventSource::ZLKInterruptEventSource(Action action, Filter filter, u32 line)
    : ZLKEventSource(std::move(action)), filter_(std::move(filter)) {
  attach_interrupt(line, handle, this);
}

void ZLKInterruptEventSource::handle(void* context) {
  auto* const source = static_cast<ZLKInterruptEventSource*>(context);
  if (source->filter_()) ignore(source->signal());
}
