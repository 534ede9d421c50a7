// The image's own memory that the other end of an endpoint uses, too: rings, data of long commands, and what it
// borrows. Only endpoints whose memory the image provides have any.
#pragma once
#include <span>
#include <vector>

#include "common/io_status.h"
#include "kernel/memory/mc.h"
#include "kernel/threads/lock.h"
#include "kit/objects/object.h"

class LentBuffer : public ZLKObject {
 public:
  LentBuffer(std::byte* memory, u64 size, KSQ_mc_cookie cookie) : bytes{memory, size}, cookie(cookie) {}
  ~LentBuffer() override;
  static Ref<LentBuffer> allocate(u64 size);  // whole pages; null: there is no memory

  u64 address() const { return _ksq_mc_get_remote_address(cookie); }  // for the other end
  void give() { ignore(KSQ_mc_release(cookie, true)); }               // what was written here
  void take() { ignore(KSQ_mc_assume(cookie)); }                      // what was written there

  const std::span<std::byte> bytes;
  const KSQ_mc_cookie cookie;  // by which the other end names it
};

IoStatus no_buffer(const char* what);  // the status for who gets none; the log tells which one

class LentMemory {
 public:
  void lend(Ref<LentBuffer> buffer);
  Ref<LentBuffer> find(u64 cookie) const;
  void take_back(u64 cookie);  // nothing happens if it was not lent
  void take_all_back();

 private:
  mutable _ksq_lock lock_;
  std::vector<Ref<LentBuffer>> buffers_;  // guarded by lock_
};
