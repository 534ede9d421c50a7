#include "hub/framework/logging/persistent_log.h"

#include <algorithm>
#include <cstring>

#include "common/bytes.h"
#include "kernel/crash.h"
#include "kernel/memory/cache.h"

void PersistentLog::set_memory(std::span<std::byte> memory) {
  const PackedLogRing ring{kLogRecords, 1, static_cast<u32>(memory.size() - sizeof ring)};
  std::memcpy(memory.data(), &ring, sizeof ring);
  KSQ_cache_clean(memory.data(), sizeof ring);
  bytes_ = {memory.data() + sizeof ring, ring.capacity};
}

KSQ_status PersistentLog::write(const LogCoalescer& from, const LogCoalescer::EntryRange& entries) {
  const u32 size = entries.size + u32{sizeof(PackedLogBatch)};
  if (size >= bytes_.capacity)
    KSQ_abort("LOG: entries sz > coalescer sz (%zu > %zu)", u64{size}, u64{bytes_.capacity});
  if (!discard_oldest_batches(size)) return KSQ_ST_FULL;
  u32 count = 0;
  const u32 end = copy_entries(from, entries, bytes_.advance(write_, sizeof(PackedLogBatch)), count);
  if (!count) return KSQ_ST_OK;
  bytes_.write(write_, bytes_of(PackedLogBatch{from.type, from.subtype, count}));
  clean_cache(write_, end);
  write_ = end;
  return KSQ_ST_OK;
}

u32 PersistentLog::copy_entries(const LogCoalescer& from, const LogCoalescer::EntryRange& entries, u32 to,
                                u32& count) const {
  u32 at = entries.start;
  for (u32 left = entries.count; left-- > 0;) {
    const auto header = from.bytes.read_as<PackedLogEntry>(at, PackedLogEntry::kSize);
    const u32 size = PackedLogEntry::kSize + static_cast<u32>(header.size);
    if (header.level >= minimum_level) {
      std::byte entry[PackedLogEntry::kSize + PackedLogEntry::kMaxRecordSize];
      from.bytes.read(at, std::span(entry).first(size));
      bytes_.write(to, std::span(entry).first(size));
      to = bytes_.advance(to, size);
      ++count;
    }
    at = from.bytes.advance(at, size);
  }
  return to;
}

bool PersistentLog::discard_oldest_batches(u32 size) {
  while (size >= bytes_.capacity - bytes_.distance(read_, write_)) {
    if (is_being_read()) return false;
    discard_batch();
  }
  return true;
}

// Discards the oldest batch. The host can overwrite the sizes in the log's memory. If the size of a batch exceeds that
// of the whole log, all batches are discarded.
void PersistentLog::discard_batch() {
  const auto batch = bytes_.read_as<PackedLogBatch>(read_);
  const u32 used = bytes_.distance(read_, write_);
  u32 size = sizeof batch;
  for (u32 left = batch.entries; left > 0 && size < used; --left) {
    const auto entry = bytes_.read_as<PackedLogEntry>(bytes_.advance(read_, size), PackedLogEntry::kSize);
    size += PackedLogEntry::kSize + static_cast<u32>(entry.size);
  }
  read_ = announced_ = bytes_.advance(read_, std::min(size, used));
}

PackedLogWord PersistentLog::mark_entries_announced() {
  announced_ = write_;
  PackedLogWord word;
  word.request = kLogWritten;
  word.index = write_;
  word.read_index = read_;
  return word;
}

void PersistentLog::confirm_read(u32 end) {
  if (end == announced_) read_ = end;
}

void PersistentLog::clean_cache(u32 start, u32 end) const {
  if (start <= end) return KSQ_cache_clean(bytes_.data + start, end - start);
  KSQ_cache_clean(bytes_.data + start, bytes_.capacity - start);
  KSQ_cache_clean(bytes_.data, end);
}
