// The log's ring in the host's memory. Newer batches overwrite those that the host has not been notified of. All other
// batches stay until the host has read them.
#pragma once
#include "hub/framework/logging/coalescer.h"

class PersistentLog {
 public:
  void set_memory(std::span<std::byte> memory);  // `memory` belongs to the host

  // Writes entries with a sufficient level. Returns KSQ_ST_FULL if the host has to read first.
  KSQ_status write(const LogCoalescer& from, const LogCoalescer::EntryRange& entries);

  bool has_unannounced_entries() const { return write_ != announced_; }
  bool is_being_read() const { return read_ != announced_; }
  PackedLogWord mark_entries_announced();  // returns the message that lets the host read
  void confirm_read(u32 end);              // `end` comes from the host and is validated

  u8 minimum_level = 0;

 private:
  bool discard_oldest_batches(u32 size);
  void discard_batch();
  u32 copy_entries(const LogCoalescer& from, const LogCoalescer::EntryRange& entries, u32 to,
                   u32& count) const;
  void clean_cache(u32 start, u32 end) const;

  ByteRing bytes_;
  u32 read_ = 0, announced_ = 0, write_ = 0;
};
