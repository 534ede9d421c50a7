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

u64 CSharedMemory::Malloc(u64 size, u32 word) {
  const u64 address = ask({0, size, word}).address;
  if (!address) return 0;
  if (address % kPageSize || !keep_host_memory(address, size, word)) {
    ask({address, 0, 0});
    return 0;
  }
  ++successful_;
  ++outstanding_;
  return address;
}

void CSharedMemory::Free(u64 address) {
  give_back_host_memory(address);
  ask({address, 0, 0});
  --outstanding_;
}

void CSharedMemory::Info(Outputter out) const {
  CObject::Info(out);
  out("  Total number of successful allocations = %zu\n", std::size_t{successful_});
  out("  Number of outstanding allocations = %zu\n", std::size_t{outstanding_});
}

LentMemory::LentMemory(CSharedMemory& host, u64 size, u32 tag, eCacheMode mode) : host_(host) {
  u32 word;
  mode == kPackedTag ? Encode5bPacking(tag, &word, mode) : EncodeLegacy(tag, &word, mode);
  const u64 whole = round_up(size, kPageSize);
  address_ = host_.Malloc(whole, word);
  if (address_) size_ = whole;
}

LentMemory::~LentMemory() {
  if (address_) host_.Free(address_);
}
