#include "hub/audio/exposure/history_ring.h"

using enum HistoryRing::Status;

void HistoryRing::InitReader(Reader& reader) const { reader = {written_, generation_}; }

HistoryRing::Status HistoryRing::RewindReader(Reader& reader, u32 size) const {
  reader = {written_ - std::min(size, GetStored()), generation_};
  return size > GetStored() ? truncated : ok;
}

HistoryRing::Status HistoryRing::GetAvailable(const Reader& reader, u32& size) const {
  if (reader.generation != generation_) return new_generation;
  const u64 unread = written_ - reader.read;
  size = static_cast<u32>(std::min<u64>(unread, bytes_.capacity));
  return unread > bytes_.capacity ? overwritten : ok;
}

HistoryRing::Status HistoryRing::ReadObjects(Reader& reader, std::span<std::byte> to) const {
  if (!to.data()) return no_buffer;
  if (!bytes_.data) return no_storage;
  u32 available = 0;
  const Status status = GetAvailable(reader, available);
  if (status == new_generation) return status;
  if (status == overwritten) reader.read = written_ - bytes_.capacity;
  const u64 size = std::min<u64>(available, to.size());
  if (size) bytes_.read(static_cast<u32>(reader.read % bytes_.capacity), to.first(size));
  reader.read += size;
  return size < to.size() ? too_little_data : status;
}

HistoryRing::Status HistoryRing::WriteObjects(std::span<const std::byte> from) {
  if (!from.data()) return no_buffer;
  if (!bytes_.data) return no_storage;
  if (!bytes_.capacity) return ok;
  const u64 skipped = from.size() - std::min<u64>(from.size(), bytes_.capacity);
  written_ += skipped;
  bytes_.write(static_cast<u32>(written_ % bytes_.capacity), from.subspan(skipped));
  written_ += from.size() - skipped;
  return ok;
}

void HistoryRing::Reset() {
  written_ = 0;
  ++generation_;
  if (bytes_.capacity) bytes_.clear(0, bytes_.capacity);
}
