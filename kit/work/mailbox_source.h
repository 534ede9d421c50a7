#pragma once
#include "kernel/host/endpoint.h"
#include "kit/work/event_source.h"

// Waits for words of an endpoint. The optional filter receives each word first, in interrupt context. If it returns
// true, it has handled the word, and the source is not signalled.
class ZLKMailboxEventSource : public ZLKEventSource {
  KIT_CLASS(ZLKMailboxEventSource, ZLKEventSource);

 public:
  using Filter = std::function<bool(u64 word)>;
  ZLKMailboxEventSource(Action action, Filter filter)
      : ZLKEventSource(std::move(action)), filter_(std::move(filter)) {}
  // Returns null if the endpoint is already in use.
  static Ref<ZLKMailboxEventSource> create(_ksq_endpoint_handle handle, Action action,
                                           Filter filter = nullptr);

 private:
  static bool endpoint_rcv_callback(void* source, u64 word);
  const Filter filter_;
};
