#include "common/link/smd_ring.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

struct SmdRing::Header {
  u32 magic, size;
  alignas(kCacheLineSize) u32 write;  // offsets into the data
  alignas(kCacheLineSize) u32 read;
};

namespace {
constexpr u32 kFrameMagic = 0x4356'4C46;
struct FrameHeader {
  u32 magic, length;  // length of the payload
};
constexpr u32 padded_size(u32 size) {
  return (size + SmdRing::kCacheLineSize - 1) & ~(SmdRing::kCacheLineSize - 1);
}

// Volatile, since the other side may change the index at any time.
u32 load(const u32& index) { return *const_cast<const volatile u32*>(&index); }
}  // namespace

u32 SmdRing::capacity() const { return static_cast<u32>(memory_.size() - sizeof(Header)); }

void SmdRing::begin(std::span<std::byte> memory, bool initialize) {
  static_assert(sizeof(Header) == 3 * kCacheLineSize);
  memory_ = memory;
  if (!initialize) return;
  // The cached header may be outdated, since the other side may have written to it.
  acquire(0, sizeof(Header));
  header() = {.magic = kFrameMagic, .size = static_cast<u32>(memory.size()), .write = 0, .read = 0};
  release(0, sizeof(Header));
}

u32 SmdRing::free_bytes() const { return capacity() - 1 - used(load(header().read), load(header().write)); }

// Calls `visit` for each contiguous piece of a range that may wrap around the end of the data.
template <typename Visit>
u32 SmdRing::for_each_contiguous_part(u32 at, u32 size, Visit visit) {
  const u32 first = std::min(size, capacity() - at);
  if (first) visit(static_cast<u32>(sizeof(Header)) + at, 0u, first);
  if (size > first) visit(static_cast<u32>(sizeof(Header)), first, size - first);
  return (at + size) % capacity();
}

u32 SmdRing::copy_in(u32 at, MessagePart bytes) {
  return for_each_contiguous_part(at, static_cast<u32>(bytes.size()), [&](u32 place, u32 done, u32 size) {
    std::memcpy(&memory_[place], &bytes[done], size);
  });
}

u32 SmdRing::copy_out(u32 at, std::span<std::byte> to) {
  return for_each_contiguous_part(at, static_cast<u32>(to.size()), [&](u32 place, u32 done, u32 size) {
    std::memcpy(&to[done], &memory_[place], size);
  });
}

bool SmdRing::write(std::span<const MessagePart> parts) {
  constexpr u32 kReadIndex = offsetof(Header, read), kWriteIndex = offsetof(Header, write);
  u32 message = 0;
  for (const MessagePart part : parts) message += static_cast<u32>(part.size());
  const u32 size = padded_size(sizeof(FrameHeader) + message), start = header().write;
  acquire(kReadIndex, kCacheLineSize);
  const u32 end = load(header().read);
  if (std::max(start, end) >= capacity() || capacity() - 1 - used(end, start) < size) return false;

  const FrameHeader head{kFrameMagic, size - static_cast<u32>(sizeof(FrameHeader))};
  u32 at = copy_in(start, std::as_bytes(std::span(&head, 1)));
  for (const MessagePart part : parts) at = copy_in(at, part);
  constexpr std::byte kPadding[kCacheLineSize] = {};
  at = copy_in(at, std::span(kPadding).first(size - sizeof head - message));
  for_each_contiguous_part(start, size, [this](u32 place, u32, u32 length) { release(place, length); });

  __atomic_store_n(&header().write, at, __ATOMIC_SEQ_CST);
  release(kWriteIndex, kCacheLineSize);
  acquire(kReadIndex, kCacheLineSize);
  if (load(header().read) == start) notify_reader();
  return true;
}

SmdRing::Frame SmdRing::read(std::span<std::byte> to) {
  constexpr u32 kReadIndex = offsetof(Header, read), kWriteIndex = offsetof(Header, write);
  acquire(kWriteIndex, kCacheLineSize);
  const u32 start = header().read, end = __atomic_load_n(&header().write, __ATOMIC_ACQUIRE);
  if (std::max(start, end) >= capacity()) return {Frame::invalid_index, std::max(start, end)};
  const u32 used = this->used(start, end);
  if (used <= sizeof(FrameHeader)) return {Frame::none};
  for_each_contiguous_part(start, used, [this](u32 place, u32, u32 length) { acquire(place, length); });

  FrameHeader head;
  const u32 at = copy_out(start, std::as_writable_bytes(std::span(&head, 1)));
  if (head.magic != kFrameMagic) return {Frame::invalid_magic, head.magic};
  if (!head.length) return {Frame::empty};
  if (head.length > to.size() || head.length > used - sizeof head) return {Frame::too_long, head.length};
  const u32 next = copy_out(at, to.first(head.length));
  __atomic_store_n(&header().read, next, __ATOMIC_SEQ_CST);
  release(kReadIndex, kCacheLineSize);
  return {Frame::complete, head.length, to.first(head.length)};
}
