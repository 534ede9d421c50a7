#pragma once
#include "kernel/host/endpoint.h"
#include "kit/work/event_source.h"

// Words from an endpoint. The filter sees each in interrupt context; what it takes does not signal the source.
class ZLKMailboxEventSource : public ZLKEventSource {
  KIT_CLASS(ZLKMailboxEventSource, ZLKEventSource);

 public:
  using Filter = std::function<bool(u64 word)>;
  ZLKMailboxEventSource(Action action, Filter filter)
      : ZLKEventSource(std::move(action)), filter_(std::move(filter)) {}
  static Ref<ZLKMailboxEventSource> create(_ksq_endpoint_handle handle, Action action,
                                           Filter filter = nullptr);  // null: somebody else has the endpoint

 private:
  static bool endpoint_rcv_callback(void* source, u64 word);
  const Filter filter_;
};
