#include "neural/framework/memory/lent_memory.h"

#include "kernel/memory/page.h"
#include "neural/framework/memory/host_memory.h"

CSharedMemory::CSharedMemory(Channel& channel, CObject* parent)
    : CObject("SharedMemoryManager", parent), channel_(channel) {
  channel_.notify(&answered_);
}

Message CSharedMemory::ask(const Message& question) {
  const LockGuard guard(asking_);
  if (!channel_.send(question)) return {};
  for (;;) {
    if (const auto answer = channel_.receive()) return *answer;
    ignore(KSQ_semaphore_wait(&answered_));
  }
}

LentMemory::LentMemory(CSharedMemory& host, u64 size, u32 tag) : host_(host) {
  const u64 whole = round_up(size, kPageSize);
  const u64 address = host_.ask({0, whole, tag}).address;
  if (!address) return;
  if (address % kPageSize || !keep_host_memory(address, whole)) {
    host_.ask({address, 0, 0});
    return;
  }
  address_ = address;
  size_ = whole;
}

LentMemory::~LentMemory() {
  if (!address_) return;
  give_back_host_memory(address_, size_);
  host_.ask({address_, 0, 0});
}
