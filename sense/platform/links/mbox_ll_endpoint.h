// A mailbox endpoint of the link to the always-on processor. It sets up its pair of rings with that processor, and then
// sends and receives records through them.
#pragma once
#include "common/fields.h"
#include "common/link/conversation.h"
#include "common/link/iop_ringbuffer.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/mc.h"
#include "kernel/scheduler/lock.h"
#include "sense/platform/links/mbox_ll.h"

// The other side's memory, which contains the rings of all endpoints.
struct SharedRingMemory {
  void map_memory(u64 physical, u64 size);

  std::span<std::byte> memory;
  KSQ_mc_cookie cookie = nullptr;
};

class mbox_ll_endpoint;
struct SharedRing : iop_ringbuffer {
  const SharedRingMemory* pool = nullptr;
  u64 offset = 0;  // offset in the pool
  mbox_ll_endpoint* endpoint = nullptr;
};

class mbox_ll_endpoint final : public LinkConversation {
 public:
  mbox_ll_endpoint(u32 number, SharedRingMemory& pool, const mbox_ll_config& config)
      : LinkConversation({LinkHandshake::send_go_message, LinkActivation::always_on}),
        handle(endpoint_handle(0, number)),
        number(number),
        pool_(pool),
        config_(config),
        log_(_mbox_ll_log[mbox_ll_route_index(number)]) {}

  void read_pending_words();
  MboxSendResult send(u32 interface, std::span<const PayloadPart> parts);
  bool has_usable_rings();  // see mbox_ll_is_open()
  void signal();
  u64 last_word_time() const { return log_.last_word; }  // in microseconds
  void on_ring_corrupted(const SharedRing& ring, const char* source, u32 line);
  void set_client_ready() {
    flags_.client_ready = 1;
    LinkConversation::set_client_ready();
  }

  const _ksq_endpoint_handle handle;
  const u32 number;

 private:
  union Flags {
    u32 word = 0;
    Bit32<0> client_ready;
    Bit32<1> receives;  // the ring for received records is set up
    Bit32<2> transmits;
  };

  void send_word(LinkWord word) override;
  std::span<std::byte> map(u64 address, u64 size) override;
  void release_ring_memory() override;
  void set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) override;
  void read_ring() override;
  void on_opened() override;
  bool store_record(u32 interface, std::span<const PayloadPart> parts);
  void write_record_kept_during_restart();
  [[noreturn]] void stop_on_invalid_word(LinkWord word) const;

  SharedRingMemory& pool_;
  const mbox_ll_config& config_;
  mbox_ll_stats& log_;
  Flags flags_;
  _ksq_lock sending_;  // protects the sending ring
  SharedRing transmit_, receive_;

  // A record that could not be written because the other processor had restarted. It is written once the new ring is
  // set up. Protected by `sending_`.
  struct StoredRecord {
    u32 interface = 0, length = 0;
    std::byte bytes[288];
  } stored_record_;
};
