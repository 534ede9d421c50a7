// The image's memory that the other side of an endpoint also uses: rings, the data of long commands, and buffers that
// the other side has requested. Only exists for endpoints whose shared memory is provided by the image.
#pragma once
#include <span>
#include <vector>

#include "common/io_status.h"
#include "kernel/memory/mc.h"
#include "kernel/scheduler/lock.h"
#include "kit/objects/object.h"

class SharedAllocation : public ZLKObject {
 public:
  SharedAllocation(std::byte* memory, u64 size, KSQ_mc_cookie cookie) : bytes{memory, size}, cookie(cookie) {}
  ~SharedAllocation() override;
  static Ref<SharedAllocation> allocate(u64 size);  // whole pages; null if memory is exhausted

  u64 address() const { return _ksq_mc_get_remote_address(cookie); }  // the address that the other side uses
  void sync_for_peer() {
    ignore(KSQ_mc_release(cookie, true));
  }                                                       // makes data written here visible to the other side
  void sync_for_cpu() { ignore(KSQ_mc_assume(cookie)); }  // makes data of the other side visible here

  const std::span<std::byte> bytes;
  const KSQ_mc_cookie cookie;  // identifies the buffer for the other side
};

// Logs which buffer could not be allocated, and returns the status for the caller.
IoStatus log_missing_buffer(const char* what);

class SharedAllocations {
 public:
  void add(Ref<SharedAllocation> buffer);
  Ref<SharedAllocation> find(u64 cookie) const;
  void remove(u64 cookie);  // does nothing if there is no such allocation
  void clear();

 private:
  mutable _ksq_lock lock_;
  std::vector<Ref<SharedAllocation>> buffers_;  // protected by `lock_`
};
