// One endpoint of the link to the always-on processor, from the first word until its rings may be used.
#pragma once
#include "common/fields.h"
#include "common/link/conversation.h"
#include "common/link/iop_ringbuffer.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/mc.h"

// The other side's memory, in which all endpoints have their rings.
struct SharedPool {
  void take(u64 physical, u64 size);

  std::span<std::byte> memory;
  KSQ_mc_cookie cookie = nullptr;
};

struct SharedRing : iop_ringbuffer {
  const SharedPool* pool = nullptr;
  u64 offset = 0;  // in the pool
};

class mbox_ll_endpoint final : public LinkConversation {
 public:
  mbox_ll_endpoint(u32 number, SharedPool& pool)
      : LinkConversation({LinkOpening::goes, LinkFlow::always}),
        handle(endpoint_handle(0, number)),
        pool_(pool) {}

  void receive_all();
  void client_is_ready() {
    flags_.client_ready = 1;
    LinkConversation::client_is_ready();
  }

  const _ksq_endpoint_handle handle;

 private:
  union Flags {
    u32 word = 0;
    Bit32<0> client_ready;
    Bit32<1> receives;  // has the ring for it
    Bit32<2> transmits;
  };

  void say(LinkWord word) override;
  std::span<std::byte> map(u64 address, u64 size) override;
  void drop_memory() override {}
  void set_up_ring(LinkCommand which, std::span<std::byte> memory, bool initialize) override;
  void read_ring() override {}
  [[noreturn]] void refuse(LinkWord word) const;

  SharedPool& pool_;
  Flags flags_;
  SharedRing transmit_, receive_;
};
