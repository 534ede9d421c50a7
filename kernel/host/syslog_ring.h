// A ring of log entries with a fixed size. Writers reserve slots in order, and may fill them later. The reader releases
// them in any order by marking them unused; the read index advances over the released slots.
#pragma once
#include <cstdarg>
#include <optional>

#include "kernel/core/interrupts.h"
#include "kernel/protocol/syslog_format.h"

// The parameters of a log call.
struct SyslogLine {
  u32 level;
  const char* file;
  u32 line;
  const char* text;
  std::va_list* arguments;
};

class SyslogRing {
 public:
  // Marks all slots as unused. Returns false if the ring's own table of slots cannot be allocated.
  bool format(void* entries, u32 count, u32 text_size);
  void invalidate();            // the ring cannot be used until it is formatted again
  void reset(u32 entries = 0);  // `entries`: number of entries that are already in the first slots

  bool is_full() const { return next(write_) == read_; }
  std::optional<u32> reserve_slot() {  // reserves a slot; empty if the ring is full
    const UnmeasuredInterruptGuard whole;
    const u32 slot = write_, after = next(slot);
    if (after == read_) return std::nullopt;
    slot_states_[slot] = being_written;
    write_ = after;
    ++written_;
    return slot;
  }
  void write_slot(u32 slot, const SyslogLine& line);
  bool release(u32 slot);  // false: the slot does not exist or is not in use

  u32 written() const { return written_; }  // total number of entries reserved so far
  // Returns whether the reader has released the first `written` of these entries.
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
  bool is_readable(u32 slot) const { return entries_ && slot_states_[slot] == readable; }
  u32 next(u32 slot) const { return slot + 1 == count_ ? 0 : slot + 1; }
  u32 read_index() const { return read_; }
  u32 write_index() const { return write_; }

 private:
  // The reader recognises complete entries by their level words. The writer keeps its own state of each slot, since the
  // reader may overwrite the entries.
  enum SlotState : u8 { unused, being_written, readable };

  u8* entries_ = nullptr;
  SlotState* slot_states_ = nullptr;  // state of each slot
  u32 count_ = 0;
  u32 text_size_ = 0;
  u32 write_ = 0, read_ = 0;  // these two and `written_` are changed with interrupts masked
  u32 written_ = 0;
};

// Formats "thread.cpp" and 120 as "thread.cpp:120". Long names lose their beginning.
void write_syslog_source(char (&source)[24], const char* file, u32 line);
