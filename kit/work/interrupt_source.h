#pragma once
#include "kit/work/event_source.h"

// Waits for an interrupt. The filter runs in interrupt context; the source is signalled if it returns true.
class ZLKInterruptEventSource : public ZLKEventSource {
  KIT_CLASS(ZLKInterruptEventSource, ZLKEventSource);

 public:
  using Filter = std::function<bool()>;
  ZLKInterruptEventSource(Action action, Filter filter, u32 line);

 private:
  static void handle(void* source);
  const Filter filter_;
};
