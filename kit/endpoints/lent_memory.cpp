#include "kit/endpoints/lent_memory.h"

#include <algorithm>
#include <cstdlib>

#include "kernel/assert.h"
#include "kit/log.h"

Ref<LentBuffer> LentBuffer::allocate(u64 size) {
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
  return make<LentBuffer>(memory, size, cookie);
}

LentBuffer::~LentBuffer() {
  give();
  KSQ_require(KSQ_mc_destroy(cookie));
  std::free(bytes.data());
}

IoStatus no_buffer(const char* what) {
  zlk_log_error(what, static_cast<u32>(IoStatus::no_memory));
  return IoStatus::no_memory;
}

void LentMemory::lend(Ref<LentBuffer> buffer) {
  const LockGuard lock(lock_);
  buffers_.push_back(std::move(buffer));
}

Ref<LentBuffer> LentMemory::find(u64 cookie) const {
  const LockGuard lock(lock_);
  const auto found = std::ranges::find(
      buffers_, cookie, [](const auto& buffer) { return reinterpret_cast<u64>(buffer->cookie); });
  return found == buffers_.end() ? nullptr : *found;
}

void LentMemory::take_back(u64 cookie) {
  const Ref<LentBuffer> buffer = find(cookie);
  const LockGuard lock(lock_);
  std::erase_if(buffers_, [&](const auto& other) { return other.get() == buffer.get(); });
}

void LentMemory::take_all_back() {
  std::vector<Ref<LentBuffer>> buffers;
  const LockGuard lock(lock_);
  buffers.swap(buffers_);
}
