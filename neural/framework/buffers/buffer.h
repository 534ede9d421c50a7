// A buffer that can have several users at once. Derived classes count the users, and return the buffer to its pool or
// to the host when the last user has released it.
#pragma once
#include <optional>
#include <span>

#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/object.h"
#include "neural/protocol/buffers.h"

class CBufferPool;
struct BufferExchange;

// Properties that all buffers of a pool share.
struct PlaneLayout {
  u32 planes = 1;
  u32 capacities[zqmInterProcBuffDescr::kMaxPlanes] = {};
  u32 words[zqmInterProcBuffDescr::kMaxPlanes] = {};  // arbitrary values for the code that uses the pool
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
  void Renew();               // resets the payload for the next user
  void PayloadSet(u32 size);  // sets the payload size of every plane
  void Activate();            // called when a user begins to use the buffer
  void WriteBack();           // writes changes to memory, so that the host can see them

  // Maps the buffer's memory after the host has lent it. Returns false if its addresses are not in the host's memory.
  bool Wire();
  void Unwire();

  struct Plane {
    u64 address = 0;
    u32 payload = 0;  // number of used bytes
  };
  CBufferPool* pool = nullptr;
  u64 tag = 0;
  PlaneLayout layout;
  Plane planes[zqmInterProcBuffDescr::kMaxPlanes];
  bool is_cached = false, is_dirty = false;  // is_dirty: cached writes may not have reached memory yet
  BufferExchange* exchange = nullptr;        // the pending GiveAccessToHost() that includes this buffer

 private:
  std::optional<HostMemory> memory_[zqmInterProcBuffDescr::kMaxPlanes];
  bool is_fresh_ = true;
};
