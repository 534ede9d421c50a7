// An endpoint whose other side is told of new records by a register, and tells so by an interrupt line. Its owner gives it
// the rings and starts it.
#pragma once
#include "hub/framework/endpoints/shared_memory_endpoint.h"

class InterruptSharedMemoryEndpoint final : public SharedMemoryEndpoint {
 public:
  using Doorbell = void (*)(void* context);

  constexpr explicit InterruptSharedMemoryEndpoint(const EndpointSetup& setup)
      : SharedMemoryEndpoint(setup, {.flow = LinkFlow::always}) {}

  // Either ring may be missing, but not both.
  IoStatus setBuffers(std::span<std::byte> transmit, std::span<std::byte> receive);
  IoStatus set_interrupt(u32 line, Doorbell doorbell, void* context);  // there may be no such line

  void start(RunLoop& run_loop) override;
  void setActive(bool on);
  bool enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags, u32 reason) override;
  void read_on() override { has_records_.signal(); }

 private:
  void say(LinkWord) override { doorbell_(context_); }
  void serve() { read_ring(); }

  u32 line_ = 0;
  Doorbell doorbell_ = nullptr;
  void* context_ = nullptr;
  bool transmits_ = false, receives_ = false;
  RunLoopEventSource has_records_{};
};
