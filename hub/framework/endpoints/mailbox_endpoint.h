// An endpoint whose other side is told of new records through the mailbox.
#pragma once
#include "hub/framework/endpoints/memory.h"
#include "hub/framework/endpoints/session.h"
#include "hub/framework/endpoints/shared_memory_endpoint.h"

class MailboxSharedMemoryEndpoint final : public SharedMemoryEndpoint {
 public:
  // Without memory of its own it asks the other side for some. The session is for a peer that sleeps most of the time.
  constexpr explicit MailboxSharedMemoryEndpoint(const EndpointSetup& setup,
                                                 EndpointSharedMemoryAllocator* memory = nullptr,
                                                 EndpointSession* session = nullptr)
      : SharedMemoryEndpoint(
            setup, {.opening = setup.options & kIsSpokenTo ? LinkOpening::awaits_go : LinkOpening::greets,
                    .flow = setup.options & kHandsRingsOver ? LinkFlow::always : LinkFlow::on_request}),
        memory_(memory),
        session_(session) {}

  void init(RunLoop& run_loop) override;
  void start(RunLoop& run_loop) override;  // also again, for a peer that has been started again
  void kick(u32 reason) override;
  bool enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags, u32 reason) override;

  // For the session, past which nothing else goes.
  void sendRaw(LinkWord word) { SharedMemoryEndpoint::say(word); }
  void read_ring_now() { SharedMemoryEndpoint::read_ring(); }

 private:
  void notifyPeer(u32 reason);
  void wake_for_kept();
  void follow(LinkWord word) override;
  void say(LinkWord word) override;
  void read_ring() override;
  LinkMemory own_memory(u64 size) override;
  u64 ring_unit() const override { return memory_ ? LinkWord::kUnit : SharedMemoryEndpoint::ring_unit(); }
  void opened() override { become_ready(); }
  void changed(LinkActivity activity) override;

  EndpointSharedMemoryAllocator* const memory_;
  EndpointSession* const session_;
  LinkMemory part_ = {};  // of the memory, which stays the same
};
