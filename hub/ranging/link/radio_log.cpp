#include "hub/ranging/link/radio_log.h"

#include <algorithm>
#include <utility>

#include "hub/framework/log.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"

namespace {
std::byte* address_in_log(void* log_memory, u32 offset) {
  return static_cast<std::byte*>(log_memory) + offset;
}

constexpr iop_ringbuffer_callbacks kCallbacks{
    .invalidate = [](void* memory, u32 offset,
                     u32 size) { KSQ_dcache_invalidate(address_in_log(memory, offset), size); },
    .clean = [](void* memory, u32 offset,
                u32 size) { KSQ_cache_clean(address_in_log(memory, offset), size); },
    .abort = [](void*, const char* source,
                u32 line) { HMX_log(kLogError, "ringbuffer abort at %s:%d", source, line); },
};
}  // namespace

bool RadioLog::append(Bytes text) {
  if (!is_captured) return false;
  const u32 size = static_cast<u32>(text.size());
  if (buffered_bytes + size >= buffer_.size()) {
    dropped += size;
    return false;
  }
  std::ranges::copy(text, buffer_.begin() + buffered_bytes);
  buffered_bytes += size;
  return buffered_bytes >= kPublishThreshold;
}

void RadioLog::flush() {
  if (!buffered_bytes) return;
  if (region_.memory) write(Bytes(buffer_).first(buffered_bytes));
  flushed += std::exchange(buffered_bytes, 0);
}

// Writes a record. If there is no space for it, discards the oldest unread records. A record that does not even fit
// into the empty ring is lost.
void RadioLog::write(Bytes record) {
  const PayloadPart parts[] = {record};
  while (iop_ringbuffer_write(&ring_, parts, 0, 0) == RingStatus::no_space) {
    iop_ringbuffer_discard_unread(&ring_);
    if (RingRecord oldest; !iop_ringbuffer_read(&ring_, &oldest)) return;
    iop_ringbuffer_release(&ring_);
  }
}

IoStatus RadioLog::set_memory(const RadioLogMemory& memory) {
  HMX_shared_region_release(region_);
  if (!memory.size) return IoStatus::ok;
  const u32 size = static_cast<u32>(memory.size);
  if (size != memory.size || memory.address % kPageSize ||
      !HMX_shared_region_map(region_, memory.address, size, KSQ_MC_CACHED))
    return HMX_failure(IoStatus::bad_argument);
  iop_ringbuffer_init(&ring_, region_.memory, region_.memory, size, &kCallbacks, false);
  return IoStatus::ok;
}
