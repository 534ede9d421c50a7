// Memory that we ask the host for; the tag tells it what for. Nobody else can have it as HostMemory meanwhile.
#pragma once
#include "kernel/threads/lock.h"
#include "kernel/threads/semaphore.h"
#include "neural/framework/host/channels.h"

class CSharedMemory : public CObject {
 public:
  CSharedMemory(Channel& channel, CObject* parent);

 private:
  friend class LentMemory;
  Message ask(const Message& question);

  Channel& channel_;
  _ksq_lock asking_;
  _ksq_semaphore answered_;
};

class LentMemory {
 public:
  LentMemory(CSharedMemory& host, u64 size, u32 tag);
  ~LentMemory();
  LentMemory(const LentMemory&) = delete;

  u64 address() const { return address_; }  // 0: the host has none for us
  u64 size() const { return size_; }

 private:
  CSharedMemory& host_;
  u64 address_ = 0, size_ = 0;
};
