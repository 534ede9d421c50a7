// Memory that the firmware requests from the host; a tag tells the host its purpose. The firmware accesses the
// addresses in the host's messages through HostMemory, which refuses addresses in the requested memory. So no message
// can make the firmware overwrite its own data.
#pragma once
#include <atomic>

#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "neural/framework/host/channels.h"

// The cache mode of requested memory also selects how the memory's tag is sent: kPlainTag sends the tag itself,
// kPackedTag sends five bits for each letter, together with the cache mode.
enum eCacheMode : u32 { kPlainTag = 0, kPackedTag = 1 };
// Return -1 if the tag cannot be encoded; `word` is then the unchanged tag.
int EncodeLegacy(u32 tag, u32* word, u32 mode);
int Encode5bPacking(u32 tag, u32* word, u32 mode);

// The purpose of memory in up to four letters.
struct MemoryTag {
  template <u64 size>
  consteval MemoryTag(const char (&letters)[size]) {
    static_assert(size <= sizeof word + 1);
    for (u64 i = 0; i + 1 < size; ++i) word = word << 8 | static_cast<u8>(letters[i]);
  }
  u32 word = 0;
};

class CSharedMemory : public CObject {
 public:
  static inline CSharedMemory* instance = nullptr;

  CSharedMemory(Channel& channel, CObject* parent);
  ~CSharedMemory() override { instance = nullptr; }

  // Returns the address of the memory, or 0 on failure. `word` is the encoded tag, which tells the host the memory's
  // purpose.
  u64 Malloc(u64 size, u32 word) { return allocate(size, word, kSleep); }
  void Free(u64 address) { release(address, kSleep); }
  // Poll for the host's answer, for callers that cannot wait for a signal.
  static u64 MallocSynchronous(u64 size, u32 word) { return instance->allocate(size, word, kPoll); }
  static void FreeSynchronous(u64 address) { instance->release(address, kPoll); }
  void Info(PrintFunction out) const override;

 private:
  enum WaitMode { kSleep, kPoll };
  u64 allocate(u64 size, u32 word, WaitMode how);
  void release(u64 address, WaitMode how);
  Message request(const Message& question, WaitMode how);

  Channel& channel_;
  _ksq_lock request_lock_;
  _ksq_semaphore answered_;
  std::atomic<u64> successful_ = 0, outstanding_ = 0;
};

class HostAllocation {
 public:
  HostAllocation(CSharedMemory& host, u64 size, MemoryTag tag, eCacheMode mode = kPlainTag);
  ~HostAllocation();
  HostAllocation(const HostAllocation&) = delete;

  u64 address() const { return address_; }  // 0: the host has not lent any memory
  u64 size() const { return size_; }

 private:
  CSharedMemory& host_;
  u64 address_ = 0, size_ = 0;
};
