// Runs an action on a run loop when messages wait at a mailbox endpoint. Must only be used if all data is exchanged in
// mailbox messages. Services, which exchange data through rings in shared memory, use endpoints/endpoint.h.
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/host/endpoint.h"

class EndpointRunLoopEventSource : public RunLoopEventSource {
 public:
  constexpr EndpointRunLoopEventSource() : RunLoopEventSource{} {}

  // Called in interrupt context. Returns true if it has handled the message.
  using Filter = bool (*)(void* context, u64 word);

  // Connects the source to an endpoint. Must be called after the source was added to its run loop. Waits until the
  // other side has started the endpoint.
  void attach(_ksq_endpoint_handle handle, Filter filter = nullptr, void* context = nullptr);

  bool receive(u64& word) const { return KSQ_mbi_endpoint_receive_msg(handle_, &word, 0) == KSQ_ST_OK; }
  void send(u64 word) const;

 private:
  static bool on_word(void* source, u64 word);

  _ksq_endpoint_handle handle_ = 0;
  Filter filter_ = nullptr;
  void* filter_context_ = nullptr;
};

void wait_for_endpoint(_ksq_endpoint_handle handle);
