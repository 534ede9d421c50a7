// A buffer that several users can hold at the same time. The last one's release gives it back to where it came from.
#pragma once
#include <optional>
#include <span>

#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/object.h"
#include "neural/protocol/buffers.h"

class CBufferPool;
struct BufferExchange;

// What all buffers of a pool have in common.
struct PlaneLayout {
  u32 planes = 1;
  u32 capacities[zqmInterProcBuffDescr::kMostPlanes] = {};
  u32 words[zqmInterProcBuffDescr::kMostPlanes] = {};  // up to the pool's users
};

class CBuffer {
 public:
  virtual ~CBuffer() = default;
  virtual void reserve(bool flag, int count) = 0;
  virtual void release(bool flag, int count) = 0;

  void Reserve(bool flag, int count = 0) { reserve(flag, count); }
  void Unreserve(bool flag, int count = 0) { release(flag, count); }
  void Claim(bool) {}

  void Assign(u64 tag, const PlaneLayout& layout, std::span<const u64> addresses);
  void Renew();               // its next user finds nothing in it
  void PayloadSet(u32 size);  // of every plane
  void Activate();            // somebody begins to use it
  void WriteBack();           // what the host shall see

  // The host's memory is ours while the buffer is lent. False: it has no such memory.
  bool Wire();
  void Unwire();

  struct Plane {
    u64 address = 0;
    u32 payload = 0;  // bytes that are used
  };
  CBufferPool* pool = nullptr;
  u64 tag = 0;
  PlaneLayout layout;
  Plane planes[zqmInterProcBuffDescr::kMostPlanes];
  bool is_cached = false, is_dirty = false;  // our writes may not have reached memory; there are some
  BufferExchange* exchange = nullptr;        // that waits for it

 private:
  std::optional<HostMemory> memory_[zqmInterProcBuffDescr::kMostPlanes];
  bool is_fresh_ = true;
};
