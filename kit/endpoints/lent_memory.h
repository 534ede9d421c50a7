// The image's memory that the other side of an endpoint also uses: rings, the data of long commands, and buffers that
// the other side has requested. Only exists for endpoints whose shared memory is provided by the image.
#pragma once
#include <span>
#include <vector>

#include "common/io_status.h"
#include "kernel/memory/mc.h"
#include "kernel/scheduler/lock.h"
#include "kit/objects/object.h"

class LentBuffer : public ZLKObject {
 public:
  LentBuffer(std::byte* memory, u64 size, KSQ_mc_cookie cookie) : bytes{memory, size}, cookie(cookie) {}
  ~LentBuffer() override;
  static Ref<LentBuffer> allocate(u64 size);  // whole pages; null if memory is exhausted

  u64 address() const { return _ksq_mc_get_remote_address(cookie); }  // the address that the other side uses
  void give() { ignore(KSQ_mc_release(cookie, true)); }  // makes data written here visible to the other side
  void take() { ignore(KSQ_mc_assume(cookie)); }         // makes data of the other side visible here

  const std::span<std::byte> bytes;
  const KSQ_mc_cookie cookie;  // identifies the buffer for the other side
};

// Logs which buffer could not be allocated, and returns the status for the caller.
IoStatus no_buffer(const char* what);

class LentMemory {
 public:
  void lend(Ref<LentBuffer> buffer);
  Ref<LentBuffer> find(u64 cookie) const;
  void take_back(u64 cookie);  // does nothing if the memory was not lent
  void take_all_back();

 private:
  mutable _ksq_lock lock_;
  std::vector<Ref<LentBuffer>> buffers_;  // protected by `lock_`
};
