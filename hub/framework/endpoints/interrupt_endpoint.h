// An endpoint with rings. The other side is notified through a register, and notifies the image through an interrupt
// line. The endpoint's owner provides the rings and starts the endpoint.
#pragma once
#include "hub/framework/endpoints/shared_memory_endpoint.h"

class InterruptSharedMemoryEndpoint final : public SharedMemoryEndpoint {
 public:
  using Doorbell = void (*)(void* context);

  constexpr explicit InterruptSharedMemoryEndpoint(const EndpointSetup& setup)
      : SharedMemoryEndpoint(setup, {.activation = LinkActivation::always_on}) {}

  // Sets the memory of the rings; one of the rings can be missing.
  IoStatus setBuffers(std::span<std::byte> transmit, std::span<std::byte> receive);
  // Fails if the line does not exist.
  IoStatus set_interrupt_handler(u32 line, Doorbell doorbell, void* context);

  void start(RunLoop& run_loop) override;
  void setActive(bool on);
  bool enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags, u32 reason) override;
  void resume_reading() override { has_records_.signal(); }

 private:
  void send_word(LinkWord) override { doorbell_(context_); }
  void handle_interrupt() { read_ring(); }

  u32 line_ = 0;
  Doorbell doorbell_ = nullptr;
  void* context_ = nullptr;
  bool transmits_ = false, receives_ = false;
  RunLoopEventSource has_records_{};
};
