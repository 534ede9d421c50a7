// One endpoint of the link to the always-on processor, from the first word until its rings may be used.
#pragma once
#include "common/fields.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/mc.h"
#include "kernel/protocol/link_ring.h"
#include "kernel/protocol/link_word.h"

// The other side's memory, in which all endpoints have their rings.
struct SharedPool {
  void take(u64 physical, u64 size);

  void* memory = nullptr;
  KSQ_mc_cookie cookie = nullptr;
};

struct SharedRing {
  LinkRing* ring = nullptr;
  u64 offset = 0;  // in the pool
  u32 read = 0;    // where our next entry starts
};

class mbox_ll_endpoint {
 public:
  mbox_ll_endpoint(u32 number, SharedPool& pool) : handle(endpoint_handle(0, number)), pool_(pool) {}

  void go() const;
  void receive_all();
  void client_is_ready();

  const _ksq_endpoint_handle handle;

 private:
  enum State { waits_for_pool, waits_for_rings, waits_for_client, has_rings, running };
  union Flags {
    u32 word = 0;
    Bit32<0> client_ready;
    Bit32<1> receives;  // has the ring for it
    Bit32<2> transmits;
  };

  void receive(LinkWord word);
  void receive_pool(LinkWord word);
  void receive_ring(LinkWord word);
  void receive_set_up(LinkWord word);
  void say(LinkCommand command) const;

  SharedPool& pool_;
  State state_ = waits_for_pool;
  Flags flags_;
  u64 pool_size_ = 0, pool_address_ = 0;  // as announced
  SharedRing transmit_, receive_;
};
