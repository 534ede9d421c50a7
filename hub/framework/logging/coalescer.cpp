#include "hub/framework/logging/coalescer.h"

#include <atomic>
#include <cstring>

#include "common/bytes.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/page.h"
#include "kernel/time/timer.h"

namespace {
template <typename T>
T load(const T& value) {
  T loaded;
  __atomic_load(&value, &loaded, __ATOMIC_ACQUIRE);
  return loaded;
}

KSQ_status write_entry(LogCoalescer& coalescer, const PackedLogEntry& entry,
                       std::span<const std::byte> record) {
  const ByteRing& bytes = coalescer.bytes;
  const u32 size = PackedLogEntry::kSize + static_cast<u32>(record.size());
  u32 at = load(coalescer.write_index);
  do {
    if (size >= bytes.capacity - bytes.distance(load(coalescer.read_index), at)) return KSQ_ST_FULL;
  } while (!__atomic_compare_exchange_n(&coalescer.write_index, &at, bytes.advance(at, size), false,
                                        __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE));
  const auto header = bytes_of(entry).first(PackedLogEntry::kSize);
  bytes.write(bytes.advance(at, 1), header.subspan(1));
  bytes.write(bytes.advance(at, PackedLogEntry::kSize), record);
  std::atomic_ref(bytes.data[at]).store(header[0], std::memory_order_release);
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status _ksq_log_coalescer_init(LogCoalescer* coalescer, u8 type, u32 size, void* buffer) {
  *coalescer = {};
  std::byte* const given = static_cast<std::byte*>(buffer);
  std::byte* const memory =
      given ? given : static_cast<std::byte*>(aligned_alloc(kPageSize, size + sizeof(PackedLogRing)));
  if (!memory) return KSQ_ST_NO_MEMORY;
  const u32 capacity = given ? size - u32{sizeof(PackedLogRing)} : size;
  const PackedLogRing ring{type, coalescer->subtype, capacity};
  std::memcpy(memory, &ring, sizeof ring);
  coalescer->bytes = {memory + sizeof ring, capacity};
  coalescer->bytes.clear(0, capacity);
  coalescer->type = type;
  coalescer->threshold = capacity / 2;
  const KSQ_status status = KSQ_log_consumer.attach(*coalescer);
  if (status != KSQ_ST_OK && !given) free(memory);
  return status;
}

KSQ_status _ksq_log_coalescer_write(LogCoalescer* coalescer, u8 level, u32 size, const void* record) {
  if (level < coalescer->minimum_level) return LogCoalescer::kBelowMinimumLevel;
  if (size > PackedLogEntry::kMaxRecordSize || size + PackedLogEntry::kSize >= coalescer->bytes.capacity)
    return KSQ_ST_INVALID;
  PackedLogEntry entry;
  entry.level = level;
  entry.time = _ksq_timebase_now() & decltype(PackedLogEntry::time)::mask;
  entry.size = size;
  const std::span content(static_cast<const std::byte*>(record), size);
  const KSQ_status status = coalescer->sink ? coalescer->sink->consume(*coalescer, entry, content)
                                            : write_entry(*coalescer, entry, content);
  if (coalescer->used_bytes() >= coalescer->threshold) KSQ_log_consumer.notify();
  return status;
}

u32 LogCoalescer::used_bytes() const { return bytes.distance(load(read_index), load(write_index)); }

LogCoalescer::EntryRange LogCoalescer::written() const {
  EntryRange entries{read_index, 0, 0};
  for (const u32 all = used_bytes(); entries.size < all; ++entries.count) {
    const u32 at = bytes.advance(read_index, entries.size);
    if (load(bytes.data[at]) == std::byte{}) break;  // the entry is still being written
    PackedLogEntry entry;
    bytes.read(at, writable_bytes_of(entry).first(PackedLogEntry::kSize));
    entries.size += PackedLogEntry::kSize + static_cast<u32>(entry.size);
  }
  return entries;
}

void LogCoalescer::release(const EntryRange& entries) {
  bytes.clear(entries.start, entries.size);
  __atomic_store_n(&read_index, bytes.advance(entries.start, entries.size), __ATOMIC_RELEASE);
}
