// Memory that we ask the host for; the tag tells it what for. Nobody else can have it as HostMemory meanwhile.
#pragma once
#include <atomic>

#include "kernel/threads/lock.h"
#include "kernel/threads/semaphore.h"
#include "neural/framework/host/channels.h"

// How the host is told what for: by the tag, or by the letters in it, five bits each, with how it will be used.
enum eCacheMode : u32 { kPlainTag = 0, kPackedTag = 1 };
// -1: the word is the tag as it stands.
int EncodeLegacy(u32 tag, u32* word, u32 mode);
int Encode5bPacking(u32 tag, u32* word, u32 mode);

// What for, in up to four letters.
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

  // Where so many bytes begin, at any address that the host likes, or 0. The word tells what for.
  u64 Malloc(u64 size, u32 word) { return allocate(size, word, kSleeps); }
  void Free(u64 address) { release(address, kSleeps); }
  // For who cannot wait for a signal.
  static u64 MallocSynchronous(u64 size, u32 word) { return instance->allocate(size, word, kPolls); }
  static void FreeSynchronous(u64 address) { instance->release(address, kPolls); }
  void Info(Outputter out) const override;

 private:
  enum Waiting { kSleeps, kPolls };
  u64 allocate(u64 size, u32 word, Waiting how);
  void release(u64 address, Waiting how);
  Message ask(const Message& question, Waiting how);

  Channel& channel_;
  _ksq_lock asking_;
  _ksq_semaphore answered_;
  std::atomic<u64> successful_ = 0, outstanding_ = 0;
};

class LentMemory {
 public:
  LentMemory(CSharedMemory& host, u64 size, MemoryTag tag, eCacheMode mode = kPlainTag);
  ~LentMemory();
  LentMemory(const LentMemory&) = delete;

  u64 address() const { return address_; }  // 0: the host has none for us
  u64 size() const { return size_; }

 private:
  CSharedMemory& host_;
  u64 address_ = 0, size_ = 0;
};
