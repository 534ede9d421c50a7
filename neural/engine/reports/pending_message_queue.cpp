#include "neural/engine/reports/pending_message_queue.h"

#include <algorithm>
#include <cstring>

// Reads and writes may wrap around the end of the buffer.
void PendingMessageQueue::write(const void* from, u32 length) {
  const u64 at = written_ % size_, first = std::min<u64>(length, size_ - at);
  std::memcpy(&bytes_[at], from, first);
  std::memcpy(&bytes_[0], static_cast<const u8*>(from) + first, length - first);
  written_ += length;
}
void PendingMessageQueue::read(void* to, u32 length) {
  const u64 at = read_ % size_, first = std::min<u64>(length, size_ - at);
  std::memcpy(to, &bytes_[at], first);
  std::memcpy(static_cast<u8*>(to) + first, &bytes_[0], length - first);
  read_ += length;
}
