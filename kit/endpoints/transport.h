// A link for the kit's endpoints.
//
// Three kinds of threads meet here. The endpoint's workloop agrees on the memory and delivers records. The queue "q",
// which all endpoints share, tells of changes; it may wait for workloops, so no workloop may wait for it. Any thread
// may send, and none ever waits for a reader: answers are kept until he has room, and meanwhile no more is taken from
// him.
#pragma once
#include <functional>
#include <vector>

#include "common/io_status.h"
#include "kernel/links/link_endpoint.h"
#include "kit/endpoints/session.h"
#include "kit/work/event_source.h"

class MailboxSharedMemoryEndpoint : public LinkEndpoint {
 public:
  class Client {
   public:
    virtual void handleMessage(const RingRecord& record) = 0;          // on the workloop
    virtual void endpointStateChanged(SessionEvent event) = 0;         // on "q"
    virtual Ref<LentBuffer> memory_for_rings(u64) { return nullptr; }  // null: the other side has it
    // A message that finds no room even in an empty ring. False: it is left out.
    virtual bool shorten(std::vector<std::byte>& message) const = 0;

   protected:
    ~Client() = default;
  };

  constexpr MailboxSharedMemoryEndpoint(Client& client, const LinkManner& manner)
      : LinkEndpoint(manner, {.tag = kDisplayTag, .has_empty_records = true}), client_(client) {}

  using LinkConversation::know_memory;
  KSQ_status startAsync(Ref<ZLKWorkloop> workloop, _ksq_endpoint_handle handle);
  IoStatus send(std::span<const Bytes> parts, u32 interface);  // the clients hear when there is room again
  // Perhaps later, unless it is too long. The flags are those of the record (iop_ringbuffer.h).
  IoStatus send_surely(std::span<const Bytes> parts, u32 interface, u32 flags = 0);
  void do_later(std::function<void()> work);  // on "q"
  // Counts the times that the other side has begun. What it asked for before, it does not know any more.
  u32 life() const { return __atomic_load_n(&life_, __ATOMIC_ACQUIRE); }

 private:
  struct Kept {
    u32 interface, flags;
    std::vector<std::byte> message;
  };

  void deliver(const RingRecord& record) override { client_.handleMessage(record); }
  bool wants_records() const override { return !__atomic_load_n(&keeps_answers_, __ATOMIC_ACQUIRE); }
  void read_ring() override;
  void ring_is_broken(const char* source, u32 line) override;
  void follow(LinkWord word) override;
  void take(LinkWord word);
  bool concerns_clients(LinkWord word) const;
  void changed(LinkActivity activity) override;
  void drop_memory() override;
  LinkMemory own_memory(u64 size) override;

  // The always-on processor's rings are its own, but both sides ring as their owner.
  LinkCommand doorbell() const override { return kLinkOwnerHasWritten; }
  void has_room() override;
  void ask_for_room(std::size_t length);
  void say_that_it_is_full();
  void send_kept();
  IoStatus try_to_send(std::span<const Bytes> parts, u32 interface, u32 flags);

  Client& client_;
  Ref<ZLKWorkloop> workloop_;
  Ref<ZLKTimerEventSource> next_try_;
  Ref<LentBuffer> own_;
  u32 life_ = 0;
  u32 tasks_ = 0;  // words that "q" has not yet followed
  bool was_connected_ = false;
  bool rings_later_ = false;  // the link was stopped

  _ksq_lock answers_;  // guards the rest
  std::vector<Kept> kept_answers_;
  bool keeps_answers_ = false;
  std::size_t wanted_room_ = 0;  // for what the other side was asked; 0: for nothing
  bool was_told_of_room_ = false;
};
