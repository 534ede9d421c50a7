// The link that carries the messages of an endpoint. It is used by three kinds of threads:
//
// - The workloop of the endpoint negotiates the memory and delivers records.
// - The dispatch queue "q", which all endpoints share, notifies clients when the connection changes. It may wait for
//   workloops, so no workloop may wait for it.
// - Any thread may send, and never waits for the reader. If there is no space for the answer to a command, the answer
//   is stored until there is, and meanwhile no further commands are accepted.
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
    virtual void handleMessage(const RingRecord& record) = 0;   // called on the workloop
    virtual void endpointStateChanged(SessionEvent event) = 0;  // called on the dispatch queue "q"
    // Returns memory for the rings; null: the other side provides the memory.
    virtual Ref<SharedAllocation> allocate_ring_memory(u64) { return nullptr; }
    // Shortens a message that would not even fit in an empty ring. If it returns false, the message is dropped.
    virtual bool replace_with_error(std::vector<std::byte>& message) const = 0;

   protected:
    ~Client() = default;
  };

  constexpr MailboxSharedMemoryEndpoint(Client& client, const LinkConfig& config)
      : LinkEndpoint(config, {.tag = kDisplayTag, .has_empty_records = true}), client_(client) {}

  using LinkConversation::set_peer_memory;
  KSQ_status startAsync(Ref<ZLKWorkloop> workloop, _ksq_endpoint_handle handle);
  // Returns IoStatus::overrun if there is no space; the clients are notified when there is space again.
  IoStatus send(std::span<const Bytes> parts, u32 interface);
  // Like `send`, but if there is no space, stores the message and sends it later. Returns IoStatus::no_space if the
  // message is too long for that. The flags are those of the record (iop_ringbuffer.h).
  IoStatus send_or_queue(std::span<const Bytes> parts, u32 interface, u32 flags = 0);
  void dispatch_async(std::function<void()> work);  // runs the function later, on the queue "q"
  // Counts how often the other side has connected. Commands from earlier connections must not be answered.
  u32 connection_count() const { return __atomic_load_n(&connection_count_, __ATOMIC_ACQUIRE); }

 private:
  struct QueuedAnswer {
    u32 interface, flags;
    std::vector<std::byte> message;
  };

  void deliver(const RingRecord& record) override { client_.handleMessage(record); }
  // Messages that arrive before the link has started are read afterwards, because nothing could be answered yet.
  bool accepts_records() const override {
    return activity() != LinkActivity::shut_down && !__atomic_load_n(&has_queued_answers_, __ATOMIC_ACQUIRE);
  }
  void read_ring() override;
  void on_ring_corrupted(const char* source, u32 line) override;
  void handle_word(LinkWord word) override;
  void process_word(LinkWord word);
  bool affects_clients(LinkWord word) const;
  void on_activity_changed(LinkActivity activity) override;
  void release_ring_memory() override;
  LinkMemory owner_ring_memory(u64 size) override;

  // The image sends the doorbell of the rings' owner even if the other side owns them. On the link to the always-on
  // processor, both sides therefore send the same doorbell.
  LinkCommand doorbell_command() const override { return kLinkNotifyClient; }
  void on_space_available() override;
  void schedule_retry(std::size_t length);
  void request_space();
  void send_queued_answers();
  IoStatus try_to_send(std::span<const Bytes> parts, u32 interface, u32 flags);

  Client& client_;
  Ref<ZLKWorkloop> workloop_;
  Ref<ZLKTimerEventSource> retry_timer_;
  Ref<SharedAllocation> own_;
  u32 connection_count_ = 0;
  // Number of received words that still have to be handled on the endpoints' dispatch queue, see handle_word().
  u32 queued_words_ = 0;
  bool was_connected_ = false;
  bool has_pending_doorbell_ = false;  // a doorbell must be sent as soon as the link is no longer stopped

  _ksq_lock answers_lock_;  // protects the members below
  std::vector<QueuedAnswer> queued_answers_;
  bool has_queued_answers_ = false;
  std::size_t requested_space_ = 0;  // size of the message that waits for space in the ring; 0: none
  bool is_space_available_ = false;
};
