#include "hub/framework/run_loops/endpoint_source.h"

#include "hub/framework/log.h"
#include "kernel/assert.h"

// Blocks until the other side has started the endpoint. The waiting is logged regularly.
void wait_for_endpoint(_ksq_endpoint_handle handle) {
  constexpr u32 kTimeout = 1'000'000;
  while (!_ksq_mbi_endpoint_is_started(handle)) {
    HMX_log(kLogDebug, "waiting for endpoint enable, _routing=%x", handle);
    KSQ_scheduler_pause(kTimeout);
  }
}

void EndpointRunLoopEventSource::attach(_ksq_endpoint_handle handle, Filter filter, void* context) {
  handle_ = handle;
  filter_ = filter;
  filter_context_ = context;
  wait_for_endpoint(handle);
  KSQ_require(KSQ_mbi_endpoint_attach(handle, on_word, this));
}

bool EndpointRunLoopEventSource::on_word(void* context, u64 word) {
  EndpointRunLoopEventSource& source = *static_cast<EndpointRunLoopEventSource*>(context);
  if (source.filter_ && source.filter_(source.filter_context_, word)) return true;
  source.signal();
  return false;
}

void EndpointRunLoopEventSource::send(u64 word) const {
  KSQ_require(KSQ_mbi_endpoint_send_msg(handle_, word, KSQ_WAIT_FOREVER));
}
