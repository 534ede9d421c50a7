#include <algorithm>
#include <array>

#include "kernel/memory/malloc.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/thread.h"

namespace {
constexpr u32 kKeysPerBlock = 4;
constinit _ksq_lock keys_lock;  // protects `key_exists`
constinit std::array<bool, 16> key_exists{};

KSQ_status _ksq_tss_check_key(tss_t key) {
  return key < key_exists.size() && key_exists[key] ? KSQ_ST_OK : KSQ_ST_NO_KEY;
}

_ksq_thread* current_thread() {
  _ksq_thread* const thread = _ksq_thread_get_current_thread_pointer();
  return thread == KSQ_THREAD_INIT_THREAD ? KSQ_THREAD_NONE : thread;
}
}  // namespace

int tss_create(tss_t* key) {
  if (!key) return thrd_error;
  const LockGuard lock(keys_lock);
  const auto free = std::ranges::find(key_exists, false);
  if (free == key_exists.end()) return thrd_error;
  *free = true;
  *key = static_cast<tss_t>(free - key_exists.begin());
  return thrd_success;
}

KSQ_status tss_set(tss_t key, void* value) {
  if (const KSQ_status status = _ksq_tss_check_key(key); status != KSQ_ST_OK) return status;
  _ksq_thread* const thread = current_thread();
  if (!thread) return KSQ_ST_OK;
  u64*& block = thread->values[key / kKeysPerBlock];
  if (!block) {
    if (!value) return KSQ_ST_OK;
    block = static_cast<u64*>(calloc(kKeysPerBlock, sizeof(u64)));
    if (!block) return KSQ_ST_NO_MEMORY;
  }
  block[key % kKeysPerBlock] = reinterpret_cast<u64>(value);
  return KSQ_ST_OK;
}

void* tss_get(tss_t key) {
  const _ksq_thread* const thread = current_thread();
  if (!thread || _ksq_tss_check_key(key) != KSQ_ST_OK) return nullptr;
  const u64* const block = thread->values[key / kKeysPerBlock];
  return block ? reinterpret_cast<void*>(block[key % kKeysPerBlock]) : nullptr;
}
