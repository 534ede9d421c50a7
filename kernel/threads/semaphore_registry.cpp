#include "kernel/threads/semaphore_registry.h"

#include <algorithm>
#include <span>

#include "kernel/assert.h"
#include "kernel/memory/malloc.h"
#include "kernel/scheduler/lock.h"

namespace {
constexpr u64 kRegistryGrowthEntries = 8;
constinit _ksq_lock lock;                             // protects `registry`
constinit std::span<const _ksq_semaphore*> registry;  // null pointers are free slots

const _ksq_semaphore** find(const _ksq_semaphore* semaphore) {
  const auto place = std::ranges::find(registry, semaphore);
  return place == registry.end() ? nullptr : &*place;
}

bool grow_registry() {
  const u64 size = registry.size() + kRegistryGrowthEntries;
  void* const places = realloc(registry.data(), size * sizeof(_ksq_semaphore*));
  if (!places) return false;
  const u64 old_size = registry.size();
  registry = {static_cast<const _ksq_semaphore**>(places), size};
  std::ranges::fill(registry.subspan(old_size), nullptr);
  return true;
}
}  // namespace

KSQ_status _ksq_semaphore_register(const _ksq_semaphore* semaphore) {
  const LockGuard guard(lock);
  KSQ_ASSERT(!find(semaphore), "KSQ_ST_NOT_FOUND == result");
  if (!find(nullptr) && !grow_registry()) return KSQ_ST_NO_MEMORY;
  *find(nullptr) = semaphore;
  return KSQ_ST_OK;
}

KSQ_status _ksq_semaphore_unregister(const _ksq_semaphore* semaphore) {
  const LockGuard guard(lock);
  const _ksq_semaphore** const place = find(semaphore);
  if (!place) return KSQ_ST_NOT_FOUND;
  *place = nullptr;
  return KSQ_ST_OK;
}
