#include "neural/framework/tasks/kernel_objects.h"

#include <algorithm>
#include <new>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"

void CRTOSObjectPool::Start(u64 count, u64 object_size) {
  size_ = count;
  watermark_ = 0;
  KSQ_require(KSQ_queue_init(&free_, static_cast<u32>(count), sizeof(void*)));
  for (u64 i = 0; i < count; ++i) {
    void* const object = operator new(object_size);
    std::fill_n(static_cast<u8*>(object), object_size, u8{0});
    ObjectReturn(&object);
  }
}

void CRTOSObjectPool::Stop() {
  if (!size_) return;
  void* object;
  while (KSQ_queue_try_remove(&free_, &object) == KSQ_ST_OK) operator delete(object);
  KSQ_queue_destroy(&free_);
  size_ = 0;
}

void CRTOSObjectPool::ObjectAcquire(void* destination) {
  if (KSQ_queue_try_remove(&free_, destination) != KSQ_ST_OK) return;
  watermark_ = std::max(watermark_, static_cast<u32>(size_) - Available());
}

int CRTOSObjectPool::ObjectReturn(const void* source) {
  return KSQ_queue_try_add(&free_, source) == KSQ_ST_OK ? 0 : -1;
}

void CRTOSObjectPool::Info(PrintFunction out) const {
  CObject::Info(out);
  const u32 free = Available();
  out("  pool = %d\n", static_cast<int>(size_));
  out("  in-use = %zu, watermark = %zu\n", std::size_t{size_ - free}, std::size_t{watermark_});
  out("  free = %zu\n", std::size_t{free});
}

void CResourcePool::PoolInit() {
  for_each_free_object([](void* mutex) { new (mutex) _zqm_mutex; });
}
void CSemaphorePool::PoolInit() {
  for_each_free_object(
      [](void* semaphore) { ignore(KSQ_semaphore_init(static_cast<_ksq_semaphore*>(semaphore))); });
}

const char* CSemaphorePool::SemaStatus(const _ksq_semaphore* semaphore) {
  return KSQ_semaphore_status(semaphore) == KSQ_ST_SIGNALLED
             ? "Occurred, cannot say anything about waiting"
             : "Not occurred, cannot say anything about waiting";
}

CSignalPool::CSignalPool(const char* name, CObject* parent, u64 size)
    : CObject(name, parent), size_(size), free_(size) {
  instance = this;
}

bool CSignalPool::Acquire() {
  const UnmeasuredInterruptGuard alone;
  if (!free_) return false;
  --free_;
  ++exchanged_;
  watermark_ = std::max(watermark_, size_ - free_);
  return true;
}

void CSignalPool::Return() {
  const UnmeasuredInterruptGuard alone;
  if (free_ < size_) ++free_;
}

void CSignalPool::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  pool = %d\n", static_cast<int>(size_));
  out("  in-use = %zu, watermark = %zu\n", std::size_t{size_ - free_}, std::size_t{watermark_});
  out("  free = %zu\n", std::size_t{free_});
  out("  exchanged = %zu\n", std::size_t{exchanged_});
}

KernelObjects::KernelObjects(CObject* parent)
    : queues("QueuePool", parent, 1024),
      mailboxes("MailboxPool", parent, 128),
      mutexes("ResourcePool", parent, 512),
      semaphores("SemaphorePool", parent, 1536),
      signals("SignalPool", parent, 1536),
      timers("TimerPool", parent, 32) {}
