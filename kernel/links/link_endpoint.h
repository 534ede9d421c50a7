// An endpoint for exchanging records with another processor through rings in shared memory. Its workloop handles the
// other side's words and delivers the records; any thread may send.
//
//   class Reports : public LinkEndpoint {
//     void deliver(const RingRecord& record) override { ... }
//   } reports({.rings = {.reads = 16384, .writes = 16384}});
//   KSQ_require(reports.attach(endpoint_handle(0, 33), workloop));
//   if (reports.send(parts, interface) == RingStatus::no_space) ...
//
// The sender decides what happens to records while the other side sleeps or has no room.
#pragma once
#include "common/link/conversation.h"
#include "common/link/doorbell.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/mc.h"
#include "kernel/power/power.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/workloop.h"

class LinkEndpoint : public LinkConversation {
 public:
  // `memory_flags` apply to the other side's memory (kernel/memory/mc.h).
  constexpr explicit LinkEndpoint(const LinkConfig& config, const RingFormat& format = {},
                                  u32 memory_flags = 0)
      : LinkConversation(config),
        format_(format),
        // A smaller alignment puts the ring's read and write index into one cache line. The memory must then be
        // uncached: each side would overwrite the other's index.
        memory_flags_(format.geometry.alignment < RingGeometry().alignment ? u32{KSQ_MC_ATTRIBUTES}
                                                                           : memory_flags) {}

  // Attaches to the endpoint and begins to set up the shared memory. This continues when the endpoint is started.
  KSQ_status attach(_ksq_endpoint_handle handle, KSQ_workloop& workloop);

  // Sends one record that consists of the parts.
  RingStatus send(std::span<const PayloadPart> parts, u32 interface, u32 flags = 0);
  // Writes a record that is not urgent to a separate ring, the ring for deferred records. The other side may read it at
  // any time, but is only notified when the ring fills up.
  RingStatus send_deferred(std::span<const PayloadPart> parts, u32 interface);
  void set_records_per_doorbell(u16 records);  // sets the number of records per doorbell, see doorbell.h
  void flush();                                // notifies the other side of all records now

  _ksq_endpoint_handle handle() const { return handle_; }

  u32 full_percent = 50;  // fill level of the ring for deferred records at which the other side is notified

 protected:
  ~LinkEndpoint() = default;

  // The payload is in shared memory: copy values before checking them.
  virtual void deliver(const RingRecord& record) = 0;
  // false: records stay in the ring until retry_reading() is called.
  virtual bool accepts_records() const { return true; }
  void retry_reading();  // may be called in any context
  // Called in interrupt context, before the workloop handles the word.
  virtual void on_word_received(LinkWord) {}
  virtual LinkCommand doorbell_command() const {
    return config.owns_ring_memory() ? kLinkNotifyClient : kLinkNotifyOwner;
  }
  // Handles words other than doorbells. An image may pass some of them to another thread, which then calls `receive`.
  virtual void handle_word(LinkWord word) { (void)receive(word); }
  // Called when the other side has corrupted the ring; stops the image.
  virtual void on_ring_corrupted(const char* source, u32 line);

  // Sends a word. While the other side has stopped its endpoint, for example during sleep, words are stored until the
  // next start.
  void send_word(LinkWord word) override;
  std::span<std::byte> map(u64 address, u64 size) override;
  void release_ring_memory() override;
  void set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) override;
  void read_ring() override;
  // When the link starts, reads the records that the other side wrote before this side had set up the rings.
  void on_activity_changed(LinkActivity activity) override {
    if (activity == LinkActivity::running) retry_reading();
  }

 private:
  struct Ring : iop_ringbuffer {
    LinkEndpoint* endpoint = nullptr;
    RingBufferDoorbell bell{0};  // for rings that this side writes
    RingBufferDoorbell::Reasons due{};
  };

  static bool on_message(void* endpoint, u64 word);
  bool try_send_word(u64 word) const;  // sends the word; returns false if the endpoint is stopped
  void on_started();                   // called in any context when the endpoint is started
  void store_pending_word(LinkWord word);
  void send_pending_words();
  static void on_power_changed(void* endpoint, const KSQ_power_change& change);
  static const iop_ringbuffer_callbacks kRingCallbacks;
  void serve();
  void read_new_records();
  RingStatus write(Ring& ring, std::span<const PayloadPart> parts, u32 interface, u32 flags);
  void send_doorbell(RingBufferDoorbell::Reasons reasons);

  const RingFormat format_;
  const u32 memory_flags_;
  _ksq_endpoint_handle handle_ = 0;
  KSQ_event_source words_{};
  KSQ_mc_cookie cookie_ = nullptr;

  bool has_records_ = false;  // set by the interrupt handler
  // Whether serve() runs, and whether it was called again meanwhile.
  enum class ServiceState : u8 { idle, running, rerun_requested } serving_ = ServiceState::idle;

  _ksq_lock words_lock_;  // protects the next two members; must be taken after the other locks
  u64 pending_words_[8]{};
  u32 pending_count_ = 0;

  _ksq_lock receiving_;  // protects the ring; must be taken before `sending_`
  Ring receive_;
  _ksq_lock sending_;  // protects the remaining members
  Ring transmit_, deferred_;
};
