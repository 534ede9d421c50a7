// The ring in the host's memory to which the records go. What the host has not been told of makes room for newer batches;
// what it has been told of stays until it has read it.
#pragma once
#include "hub/framework/logging/coalescer.h"

class PersistentLog {
 public:
  void use(std::span<std::byte> memory);  // the host's

  // Only those of an important enough level. Full: the host has to read first.
  KSQ_status write(const LogCoalescer& from, const LogCoalescer::Entries& entries);

  bool has_news() const { return write_ != told_; }
  bool is_being_read() const { return read_ != told_; }
  PackedLogWord tell();    // the host may read from now on
  void was_read(u32 end);  // by the host, whom nobody believes

  u8 minimum_level = 0;

 private:
  bool make_room(u32 size);
  void discard_batch();
  u32 copy_entries(const LogCoalescer& from, const LogCoalescer::Entries& entries, u32 to, u32& count) const;
  void clean(u32 start, u32 end) const;

  CyclicBytes bytes_;
  u32 read_ = 0, told_ = 0, write_ = 0;
};
