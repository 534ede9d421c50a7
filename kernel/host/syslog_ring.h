// A ring of fixed-size log entries. Writers take slots in order and fill them in their own time; the reader frees them
// in any order by marking them unused, and the read index follows over the freed ones.
#pragma once
#include <cstdarg>
#include <optional>

#include "kernel/core/interrupts.h"
#include "kernel/protocol/syslog_format.h"

// What one call of the log wants to have written.
struct SyslogLine {
  u32 level;
  const char* file;
  u32 line;
  const char* text;
  std::va_list* arguments;
};

class SyslogRing {
 public:
  // Marks every slot unused and starts at the first. False: no memory.
  bool format(void* entries, u32 count, u32 text_size);
  void forget();                  // until it is formatted again
  void restart(u32 entries = 0);  // that are in the first slots already

  bool is_full() const { return next(write_) == read_; }
  std::optional<u32> take() {  // a slot to fill; nothing when the ring is full
    const InterruptsBrieflyOff whole;
    const u32 slot = write_, after = next(slot);
    if (after == read_) return std::nullopt;
    uses_[slot] = being_written;
    write_ = after;
    ++written_;
    return slot;
  }
  void fill(u32 slot, const SyslogLine& line);
  bool release(u32 slot);  // false: no such slot, or not in use

  // Entries ever taken, and whether so many have been freed since.
  u32 written() const { return written_; }
  bool has_consumed(u32 written) const {
    const u32 in_use = write_ < read_ ? write_ + count_ - read_ : write_ - read_;
    return static_cast<s32>(written_ - in_use - written) >= 0;
  }

  SyslogEntry& operator[](u32 slot) const {
    return *reinterpret_cast<SyslogEntry*>(entries_ + slot * entry_size());
  }
  u64 entry_size() const { return syslog_entry_size(text_size_); }
  u32 count() const { return count_; }
  u32 text_size() const { return text_size_; }
  u32 next(u32 slot) const { return slot + 1 == count_ ? 0 : slot + 1; }
  u32 read_index() const { return read_; }
  u32 write_index() const { return write_; }

 private:
  // The reader is told by the level word, but what he makes of it is not believed.
  enum Use : u8 { unused, being_written, readable };

  u8* entries_ = nullptr;
  Use* uses_ = nullptr;  // of the slots
  u32 count_ = 0;
  u32 text_size_ = 0;
  u32 write_ = 0, read_ = 0;  // changed with interrupts masked, and so is the next
  u32 written_ = 0;
};

// "thread.cpp" and 120 become "thread.cpp:120"; a long name loses its beginning.
void write_syslog_source(char (&source)[24], const char* file, u32 line);
