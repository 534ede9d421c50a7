// An endpoint with rings whose other side is notified through the mailbox.
#pragma once
#include "hub/framework/endpoints/memory.h"
#include "hub/framework/endpoints/session.h"
#include "hub/framework/endpoints/shared_memory_endpoint.h"

class MailboxSharedMemoryEndpoint final : public SharedMemoryEndpoint {
 public:
  // If `memory` is null, the endpoint requests memory from the other side. A session is needed for a peer that sleeps
  // most of the time.
  constexpr explicit MailboxSharedMemoryEndpoint(const EndpointSetup& setup,
                                                 EndpointSharedMemoryAllocator* memory = nullptr,
                                                 EndpointSession* session = nullptr)
      : SharedMemoryEndpoint(
            setup, {.handshake = setup.options & kPeerSendsFirst ? LinkHandshake::wait_for_go_message
                                                                 : LinkHandshake::send_ready,
                    .activation = setup.options & kSkipsStartMessage ? LinkActivation::always_on
                                                                     : LinkActivation::controlled_by_client}),
        memory_(memory),
        session_(session) {}

  void init(RunLoop& run_loop) override;
  void start(RunLoop& run_loop) override;  // is called again after the peer has restarted
  void wake_peer(u32 reason) override;
  bool enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags, u32 reason) override;

  // These functions are for the endpoint's session. If an endpoint has a session, the session handles all its messages.
  void sendRaw(LinkWord word) { SharedMemoryEndpoint::send_word(word); }
  void read_ring_now() { SharedMemoryEndpoint::read_ring(); }

 private:
  void notifyPeer(u32 reason);
  void wake_for_stored_reports();
  void handle_word(LinkWord word) override;
  void send_word(LinkWord word) override;
  void read_ring() override;
  LinkMemory owner_ring_memory(u64 size) override;
  u64 ring_size_unit() const override {
    return memory_ ? LinkWord::kBytesPerSizeUnit : SharedMemoryEndpoint::ring_size_unit();
  }
  void on_opened() override { enable_reports(); }
  void on_activity_changed(LinkActivity activity) override;

  EndpointSharedMemoryAllocator* const memory_;
  EndpointSession* const session_;
  LinkMemory part_ = {};  // the endpoint's part of the shared memory; allocated at the first start
};
