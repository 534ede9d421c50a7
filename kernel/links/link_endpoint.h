// An endpoint on which the image and another processor exchange records through rings in shared memory. Its workloop
// follows the other side's words and takes the records; any thread may send.
//
//   class Reports : public LinkEndpoint {
//     void deliver(const RingRecord& record) override { ... }
//   } reports({.rings = {.reads = 16384, .writes = 16384}});
//   KSQ_require(reports.attach(endpoint_handle(0, 33), workloop));
//   if (reports.send(parts, interface) == RingAnswer::no_room) ...
//
// What becomes of a record while the other side sleeps or has no room is up to who sends it.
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
  // The flags are those for the other side's memory (kernel/memory/mc.h).
  constexpr explicit LinkEndpoint(const LinkManner& manner, const RingFormat& format = {},
                                  u32 memory_flags = 0)
      : LinkConversation(manner),
        format_(format),
        // With both indices in one cache line, each side would write its own over the other's.
        memory_flags_(format.geometry.alignment < RingGeometry().alignment ? u32{KSQ_MC_ATTRIBUTES}
                                                                           : memory_flags) {}

  // Begins the conversation, at the latest when the endpoint is started.
  KSQ_status attach(_ksq_endpoint_handle handle, KSQ_workloop& workloop);

  // One record of several parts.
  RingAnswer send(std::span<const RingPart> parts, u32 interface, u32 flags = 0);
  // The same into the ring of records that the other side reads when it likes. It is told when that ring fills up.
  RingAnswer keep(std::span<const RingPart> parts, u32 interface);
  void coalesce(u16 records);  // for one ring of the doorbell, see doorbell.h
  void flush();                // the other side learns of all records now

  _ksq_endpoint_handle handle() const { return handle_; }

  u32 full_percent = 50;  // from which on a ring fills up; of the one for kept records

 protected:
  ~LinkEndpoint() = default;

  // The payload lies in shared memory: what is judged is to be copied before.
  virtual void deliver(const RingRecord& record) = 0;
  virtual bool wants_records() const { return true; }  // false: they stay in the ring until look_again()
  void look_again();                                   // from any context
  virtual void hear(LinkWord) {}  // in interrupt context, before any thread takes the word
  virtual LinkCommand doorbell() const {
    return manner.is_owner() ? kLinkOwnerHasWritten : kLinkClientHasWritten;
  }
  // A word that is no doorbell. An image may leave some of them to another thread, which then calls `receive`.
  virtual void follow(LinkWord word) { (void)receive(word); }
  virtual void ring_is_broken(const char* source, u32 line);  // by the other side; stops the image

  // The other side may stop its endpoint at any time, and does when it sleeps. Nobody waits for it: what is to be said
  // then is kept until it is started again.
  void say(LinkWord word) override;
  std::span<std::byte> map(u64 address, u64 size) override;
  void drop_memory() override;
  void set_up_ring(LinkCommand which, std::span<std::byte> memory, bool initialize) override;
  void read_ring() override;

 private:
  struct Ring : iop_ringbuffer {
    LinkEndpoint* endpoint = nullptr;
    RingDoorbell bell{0};  // of a ring that is written
    RingDoorbell::Reasons due{};
  };

  static bool take_word(void* endpoint, u64 word);
  bool is_said(u64 word) const;  // false: the endpoint is stopped
  void has_started();            // in any context
  void keep_unsaid(LinkWord word);
  void say_unsaid();
  static void power_changed(void* endpoint, const KSQ_power_change& change);
  static const iop_ringbuffer_callbacks kRingCallbacks;
  void serve();
  void read_what_is_new();
  RingAnswer write(Ring& ring, std::span<const RingPart> parts, u32 interface, u32 flags);
  void ring_bell(RingDoorbell::Reasons reasons);

  const RingFormat format_;
  const u32 memory_flags_;
  _ksq_endpoint_handle handle_ = 0;
  KSQ_event_source words_{};
  KSQ_mc_cookie cookie_ = nullptr;

  bool has_records_ = false;                 // the interrupt handler sets it
  bool is_serving_ = false, again_ = false;  // of the workloop

  _ksq_lock speaking_;  // guards the next two; taken last
  u64 unsaid_[8]{};
  u32 unsaid_count_ = 0;

  _ksq_lock receiving_;  // guards the ring; taken before the next one
  Ring receive_;
  _ksq_lock sending_;  // guards the rest
  Ring transmit_, kept_;
};
