#include "kernel/host/syslog_ring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "common/format.h"
#include "kernel/core/interrupts.h"
#include "kernel/memory/order.h"

void write_syslog_source(char (&source)[24], const char* file, u32 line) {
  char* const end = std::end(source) - 1;
  char* number = end;  // written from its last digit on
  do {
    --number;
    *number = static_cast<char>('0' + line % 10);
    line /= 10;
  } while (line);
  --number;
  *number = ':';
  const u64 length = std::strlen(file);
  const u64 room = number - source;
  if (length >= room) {
    std::memcpy(source, file + length - room, room);
    *end = 0;
  } else {
    std::memcpy(source, file, length);
    std::memmove(source + length, number, end - number);
    source[length + (end - number)] = 0;
  }
}

bool SyslogRing::format(void* entries, u32 count, u32 text_size) {
  void* const uses = std::realloc(slot_states_, count * sizeof(SlotState));
  if (!uses) return false;
  slot_states_ = static_cast<SlotState*>(uses);
  entries_ = static_cast<u8*>(entries);
  count_ = count;
  text_size_ = text_size;
  reset();
  for (u32 slot = 0; slot < count; ++slot) (*this)[slot].level = SyslogLevel::kUnusedSlot;
  return true;
}

void SyslogRing::invalidate() {
  entries_ = nullptr;
  std::free(std::exchange(slot_states_, nullptr));
}

void SyslogRing::reset(u32 entries) {
  const UnmeasuredInterruptGuard whole;
  read_ = 0;
  write_ = entries;
  written_ += entries;
  std::fill_n(slot_states_, count_, unused);
  std::fill_n(slot_states_, entries, readable);
}

void SyslogRing::write_slot(u32 slot, const SyslogLine& line) {
  SyslogEntry& entry = (*this)[slot];
  SyslogLevel stored{line.level};
  write_syslog_source(entry.source, line.file, line.line);
  char* const room = reinterpret_cast<char*>(&entry + 1);
  stored.truncated = ::format(room, text_size_, line.text, *line.arguments) >= static_cast<int>(text_size_);
  entry.reserved = 0;
  entry.level = stored.word;
  slot_states_[slot] = readable;
}

bool SyslogRing::release(u32 slot) {
  const UnmeasuredInterruptGuard whole;
  if (!entries_ || slot >= count_ || slot_states_[slot] != readable) return false;
  slot_states_[slot] = unused;
  (*this)[slot].level = SyslogLevel::kUnusedSlot;
  memory_barrier();
  while (read_ != write_ && slot_states_[read_] == unused) read_ = next(read_);
  return true;
}
