#include "hub/framework/services/client.h"

#include <algorithm>
#include <array>

#include "kernel/assert.h"
#include "kernel/memory/page.h"

namespace {
constexpr std::byte kFillPattern{0xCC};

struct [[gnu::packed]] RecordHeader {
  u64 tag;
  u32 length;
};

// Copies the parts one after another, as far as they fit.
void concatenate(std::span<std::byte> to, std::span<const Bytes> parts) {
  for (const Bytes part : parts) {
    const u64 size = std::min(part.size(), to.size());
    std::ranges::copy(part.first(size), to.begin());
    to = to.subspan(size);
  }
}

// While an object of this class exists, the firmware can write to a part of the host's memory.
class WritableHostMemory {
 public:
  WritableHostMemory(KSQ_mc_cookie cookie, u64 offset, u64 size)
      : cookie_(cookie), offset_(offset), size_(size) {
    KSQ_require(KSQ_mc_assume_subrange(cookie_, offset_, size_));
  }
  ~WritableHostMemory() { KSQ_require(KSQ_mc_release_subrange(cookie_, offset_, size_)); }
  WritableHostMemory(const WritableHostMemory&) = delete;

 private:
  KSQ_mc_cookie cookie_;
  u64 offset_, size_;
};
}  // namespace

IoStatus PingPongBuffer::map(u64 address, u32 size, u32 max_record_size) {
  half_ = round_up(sizeof(RecordHeader) + max_record_size, kControlBlockSize);
  if (kControlBlockSize + 2 * half_ > size) return IoStatus::bad_argument;
  return HMX_shared_region_map(region_, address, size) ? IoStatus::ok : IoStatus::no_memory;
}

void PingPongBuffer::write(u64 tag, std::span<const Bytes> parts) {
  if (!region_.memory) return;
  const u64 offset = kControlBlockSize + written_++ % 2 * half_;
  RecordHeader header{.tag = tag, .length = 0};
  for (const Bytes part : parts) header.length += static_cast<u32>(part.size());
  {
    const WritableHostMemory half(region_.cookie, offset, half_);
    const std::span<std::byte> room(region_.memory + offset, half_);
    concatenate(room, std::array{bytes_of(header)});
    concatenate(room.subspan(sizeof header), parts);
  }
  const WritableHostMemory control(region_.cookie, 0, kControlBlockSize);
  const u32 newest = static_cast<u32>(offset);
  std::memcpy(region_.memory, &newest, sizeof newest);
}

bool HMXRecordRing::attachStorage(std::span<std::byte> storage) {
  const LockGuard guard(lock_);
  if (storage.size() < capacity_) return false;
  storage_ = storage.data();
  clear();
  return true;
}

void HMXRecordRing::reset() {
  const LockGuard guard(lock_);
  clear();
}

void HMXRecordRing::clear() {
  std::fill_n(storage_, storage_ ? capacity_ : 0, kFillPattern);
  write_offset_ = 0;
  has_wrapped_ = false;
}

bool HMXRecordRing::write(Bytes records) {
  const LockGuard guard(lock_);
  if (!storage_ || !capacity_ || records.size() % record_size_) return false;
  for (; !records.empty(); records = records.subspan(record_size_)) {
    std::ranges::copy(records.first(record_size_), storage_ + write_offset_);
    write_offset_ += record_size_;
    if (write_offset_ < capacity_) continue;
    write_offset_ = 0;
    has_wrapped_ = true;
  }
  return true;
}

u64 HMXRecordRing::read(std::span<std::byte> out) {
  const LockGuard guard(lock_);
  if (!storage_ || out.size() < capacity_) return 0;
  std::byte* to = out.data();
  if (has_wrapped_) to = std::copy(storage_ + write_offset_, storage_ + capacity_, to);
  to = std::copy_n(storage_, write_offset_, to);
  return static_cast<u64>(to - out.data());
}

HMXServiceClient::HMXServiceClient(const Request& request)
    : request(request), ring(has_ring() ? request.records : 0, has_ring() ? request.record_size : 0) {}

IoStatus HMXServiceClient::map() {
  if (request.transport > Transport::allocated_ring) return IoStatus::bad_argument;
  if (has_ring()) return IoStatus::ok;
  return buffer.map(request.address(), request.memory_size, request.max_record_size);
}
