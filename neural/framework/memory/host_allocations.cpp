#include "neural/framework/memory/host_allocations.h"

#include "kernel/memory/page.h"
#include "neural/framework/memory/host_memory.h"

CSharedMemory::CSharedMemory(Channel& channel, CObject* parent)
    : CObject("SharedMemoryManager", parent), channel_(channel) {
  instance = this;
  channel_.set_listener(&answered_);
}

Message CSharedMemory::request(const Message& question, WaitMode how) {
  const LockGuard guard(request_lock_);
  if (!channel_.send(question)) return {};
  for (;;) {
    if (const auto answer = channel_.receive()) return *answer;
    if (how == kSleep) ignore(KSQ_semaphore_wait(&answered_));
  }
}

u64 CSharedMemory::allocate(u64 size, u32 word, WaitMode how) {
  size = round_up(size, kPageSize);
  const u64 address = request({0, size, word}, how).address;
  if (!address) return 0;
  if (!reserve_host_memory(address, size, word)) {
    request({address, 0, 0}, how);
    return 0;
  }
  ++successful_;
  ++outstanding_;
  return address;
}

void CSharedMemory::release(u64 address, WaitMode how) {
  release_host_memory(address);
  request({address, 0, 0}, how);
  --outstanding_;
}

void CSharedMemory::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  Total number of successful allocations = %zu\n", std::size_t{successful_});
  out("  Number of outstanding allocations = %zu\n", std::size_t{outstanding_});
}

HostAllocation::HostAllocation(CSharedMemory& host, u64 size, MemoryTag tag, eCacheMode mode) : host_(host) {
  u32 word;
  if (mode == kPackedTag)
    Encode5bPacking(tag.word, &word, mode);
  else
    EncodeLegacy(tag.word, &word, mode);
  address_ = host_.Malloc(size, word);
  if (address_) size_ = round_up(size, kPageSize);
}

HostAllocation::~HostAllocation() {
  if (address_) host_.Free(address_);
}
