#include "kit/endpoints/shared_allocations.h"

#include <algorithm>
#include <cstdlib>

#include "kernel/assert.h"
#include "kit/log.h"

Ref<SharedAllocation> SharedAllocation::allocate(u64 size) {
  constexpr u64 kPage = 4096;
  const u64 whole = (size + kPage - 1) / kPage * kPage;
  auto* const memory =
      size && size <= whole ? static_cast<std::byte*>(std::aligned_alloc(kPage, whole)) : nullptr;
  if (!memory) return nullptr;
  std::fill_n(memory, whole, std::byte{});
  KSQ_mc_cookie cookie;
  if (KSQ_mc_register_local(memory, whole, &cookie, 0) != KSQ_ST_OK) {
    std::free(memory);
    return nullptr;
  }
  return make<SharedAllocation>(memory, size, cookie);
}

SharedAllocation::~SharedAllocation() {
  sync_for_peer();
  KSQ_require(KSQ_mc_destroy(cookie));
  std::free(bytes.data());
}

IoStatus log_missing_buffer(const char* what) {
  zlk_log_error(what, static_cast<u32>(IoStatus::no_memory));
  return IoStatus::no_memory;
}

void SharedAllocations::add(Ref<SharedAllocation> buffer) {
  const LockGuard lock(lock_);
  buffers_.push_back(std::move(buffer));
}

Ref<SharedAllocation> SharedAllocations::find(u64 cookie) const {
  const LockGuard lock(lock_);
  const auto found = std::ranges::find(
      buffers_, cookie, [](const auto& buffer) { return reinterpret_cast<u64>(buffer->cookie); });
  return found == buffers_.end() ? nullptr : *found;
}

void SharedAllocations::remove(u64 cookie) {
  const Ref<SharedAllocation> buffer = find(cookie);
  const LockGuard lock(lock_);
  std::erase_if(buffers_, [&](const auto& other) { return other.get() == buffer.get(); });
}

void SharedAllocations::clear() {
  std::vector<Ref<SharedAllocation>> buffers;
  const LockGuard lock(lock_);
  buffers.swap(buffers_);
}
