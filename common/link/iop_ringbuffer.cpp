#include "common/link/iop_ringbuffer.h"

#include <cstring>

namespace {
constexpr u32 kFormatVersion = 6;
constexpr u32 kHeaderSize = 16;
constexpr u64 kMaxRecordParts = 16, kMaxPartSize = 4 << 20;

constexpr u64 round_up(u64 value, u32 unit) { return (value + unit - 1) & ~u64{unit - 1}; }

u32 min_record_size(const iop_ringbuffer& ring) {
  return static_cast<u32>(round_up(kHeaderSize, ring.geometry.granule));
}

// Each side writes its own index and then reads the other side's index, to find out whether the other side still waits.
// Without sequential consistency, both sides could miss each other's change.
u32 load(const iop_ringbuffer& ring, u32 offset) {
  return __atomic_load_n(reinterpret_cast<const u32*>(ring.base + offset), __ATOMIC_SEQ_CST);
}
void store(const iop_ringbuffer& ring, u32 offset, u32 value) {
  __atomic_store_n(reinterpret_cast<u32*>(ring.base + offset), value, __ATOMIC_SEQ_CST);
}
void barrier(const iop_ringbuffer& ring) {
  if (ring.callbacks->barrier) ring.callbacks->barrier(ring.context);
}
void publish(const iop_ringbuffer& ring, u32 offset, u32 index) {
  barrier(ring);
  store(ring, offset, index);
  ring.callbacks->clean(ring.context, offset, ring.geometry.alignment);
  barrier(ring);
}

bool check(const iop_ringbuffer& ring, bool holds, u32 line) {
  if (!holds) [[unlikely]]
    ring.callbacks->abort(ring.context, "iop_ringbuffer", line);
  return holds;
}

struct RingState {
  u32 size, layout, read, write;
};
RingState read_ring_state(const iop_ringbuffer& ring) {
  ring.callbacks->invalidate(ring.context, 0, ring.data);
  const bool in_messages = ring.has_message_indices;
  return {load(ring, 0), load(ring, 4) >> 16, in_messages ? ring.message_read : load(ring, ring.read_index),
          in_messages ? ring.message_write : load(ring, ring.write_index)};
}

struct RecordHeader {
  u32 words[4];

  static RecordHeader make(u32 layout, u32 length, u32 interface, u32 flags, u32 tag) {
    if (layout != kHeaderBeginsWithTag) return {{length, interface, flags, tag}};
    return {{tag ? tag : kHubTag, length, interface, flags}};
  }
  u32 length(u32 layout) const { return words[layout == kHeaderBeginsWithTag]; }
  RingRecord record(u32 layout, const std::byte* payload) const {
    const u32 first = layout == kHeaderBeginsWithTag;
    return {{payload, words[first]}, words[first + 1], words[first + 2], words[first ? 0 : 3]};
  }
};

struct WritePosition {
  RingStatus status;
  u32 position = 0;
};
// The write index must never reach the read index by writing: equal indices mean an empty ring.
WritePosition find_write_position(const RingState& at, u64 size) {
  const bool wraps = at.write >= at.read && at.write + size > at.size && at.read != 0;
  const u32 position = wraps ? 0 : at.write;
  const u64 end = position + size;
  if (position < at.read ? end < at.read : end < at.size || (end == at.size && at.read != 0))
    return {RingStatus::written, position};
  return {at.read == at.write ? RingStatus::too_large : RingStatus::no_space};
}

void clear_last_granule(std::byte* end, u32 granule) {
  if (granule == 64)
    std::memset(end - 64, 0, 64);  // constant size: compiles to a few stores
  else
    std::memset(end - granule, 0, granule);
}

void write_record(const iop_ringbuffer& ring, u32 position, u32 size, const RecordHeader& header,
                  std::span<const PayloadPart> parts) {
  std::byte* const start = ring.base + ring.data + position;
  // Clears the record's last granule first, because the parts may fill only some of its bytes.
  clear_last_granule(start + size, ring.geometry.granule);
  std::memcpy(start, &header, sizeof header);
  std::byte* to = start + sizeof header;
  for (const PayloadPart part : parts) {
    if (!part.empty()) std::memcpy(to, part.data(), part.size());
    to += part.size();
  }
  ring.callbacks->clean(ring.context, ring.data + position, size);
}

void publish_write(iop_ringbuffer& ring, u32 index) {
  if (ring.has_message_indices)
    ring.message_write = index;
  else
    publish(ring, ring.write_index, index);
}

u32 load_read_index(const iop_ringbuffer& ring) {
  if (ring.has_message_indices) return ring.message_read;
  ring.callbacks->invalidate(ring.context, ring.read_index, ring.geometry.alignment);
  return load(ring, ring.read_index);
}
}  // namespace

void iop_ringbuffer_init(iop_ringbuffer* ring, void* context, void* base, u32 length,
                         const iop_ringbuffer_callbacks* callbacks, bool initialize, RingLayout layout,
                         RingGeometry geometry) {
  const u32 read_index = static_cast<u32>(round_up(8, geometry.alignment));
  const u32 write_index = read_index + geometry.alignment, data = write_index + geometry.alignment;
  *ring = {};
  if (length <= data) return;
  *ring = {.base = static_cast<std::byte*>(base),
           .callbacks = callbacks,
           .context = context,
           .read_index = read_index,
           .write_index = write_index,
           .data = data,
           .data_size = length - data,
           .geometry = geometry};
  callbacks->invalidate(context, 0, data);
  if (initialize) {
    std::memset(base, 0, length);
    store(*ring, 0, ring->data_size);
    store(*ring, 4, layout << 16 | kFormatVersion);
  }
  ring->local_read = load(*ring, ring->read_index);
  callbacks->clean(context, 0, length);
  barrier(*ring);
}

RingStatus iop_ringbuffer_write(iop_ringbuffer* ring, std::span<const PayloadPart> parts, u32 interface,
                                u32 flags, u32 tag) {
  if (!ring || !ring->base || parts.size() > kMaxRecordParts) return RingStatus::invalid_argument;
  u64 length = 0;
  for (const PayloadPart part : parts) {
    if (part.size() > kMaxPartSize) return RingStatus::invalid_argument;
    length += part.size();
  }
  if (!length) return RingStatus::invalid_argument;

  const RingState at = read_ring_state(*ring);
  if (!check(*ring, at.size != 0 && at.size <= ring->data_size, 566) ||
      !check(*ring, at.read < at.size, 567) || !check(*ring, at.write < at.size, 568))
    return RingStatus::corrupted;
  const u64 size = round_up(length + kHeaderSize, ring->geometry.granule);
  const auto [status, position] = find_write_position(at, size);
  if (status != RingStatus::written) return status;

  const RecordHeader header = RecordHeader::make(at.layout, static_cast<u32>(length), interface, flags, tag);
  write_record(*ring, position, static_cast<u32>(size), header, parts);
  // The reader first looks for a header behind the previous record.
  const u32 smallest = min_record_size(*ring);
  if (position != at.write && u64{at.write} + smallest <= at.size)
    write_record(*ring, at.write, smallest, header, {});

  const u32 end = position + static_cast<u32>(size), new_write = end == at.size ? 0 : end;
  publish_write(*ring, new_write);
  const u32 read = load_read_index(*ring);
  if (ring->callbacks->notify)
    ring->callbacks->notify(ring->context, {at.write, new_write, read, at.size, flags});
  return RingStatus::written;
}

bool iop_ringbuffer_read(iop_ringbuffer* ring, RingRecord* record) {
  if (!ring || !ring->base) return false;
  const RingState at = read_ring_state(*ring);
  barrier(*ring);
  const u32 read = ring->local_read;
  if (!check(*ring, at.size != 0 && at.size <= ring->data_size, 747) || !check(*ring, read < at.size, 748) ||
      !check(*ring, at.write < at.size, 749) || read == at.write)
    return false;

  u32 position = u64{read} + kHeaderSize > at.size ? 0 : read;
  const u32 data = ring->data;
  RecordHeader header;
  u32 seen = min_record_size(*ring);  // number of bytes of the record that were invalidated
  ring->callbacks->invalidate(ring->context, data + position, seen);
  std::memcpy(&header, ring->base + data + position, sizeof header);
  const u32 length = header.length(at.layout);
  const u64 size = round_up(u64{length} + kHeaderSize, ring->geometry.granule);
  if (!check(*ring, length != 0 || ring->has_empty_records, 778) || !check(*ring, size <= at.size, 779))
    return false;
  if (position + size > at.size) {
    if (!check(*ring, at.write < position, 786)) return false;
    position = seen = 0;
  }
  if (!check(*ring, position >= at.write || position + size <= at.write, 790)) return false;

  if (size > seen)
    ring->callbacks->invalidate(ring->context, data + position + seen, static_cast<u32>(size) - seen);
  *record = header.record(at.layout, ring->base + data + position + kHeaderSize);
  ring->local_read = position + size == at.size ? 0 : position + static_cast<u32>(size);
  return true;
}

void iop_ringbuffer_discard_unread(iop_ringbuffer* ring) { ring->local_read = load_read_index(*ring); }

void iop_ringbuffer_release(iop_ringbuffer* ring) {
  if (ring->has_message_indices)
    ring->callbacks->publish_read(ring->context, ring->local_read);
  else
    publish(*ring, ring->read_index, ring->local_read);
}
