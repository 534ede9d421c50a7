/*
 * Appends formatted text to the host's buffer, starting at byte 4, and drops a call when too
 * little room is left. finish_dump() only sets a flag, so its text stays intact until the next
 * dump_printf() clears the buffer.
 */
#include "dmashim/dump.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

constinit HostMemory dump_text;

namespace {
constexpr u32 kTextOffset = 4, kMaxTextLength = 64;
u32 position = kTextOffset;
bool is_complete = false;
}  // namespace

std::span<u8> finish_dump() {
  is_complete = true;
  return dump_text.bytes();
}

void dump_printf(const char* format, ...) {
  const auto buffer = dump_text.bytes();
  if (is_complete) {
    std::ranges::fill(buffer, 0);
    position = kTextOffset;
    is_complete = false;
  }
  if (position + kMaxTextLength + 2 >= buffer.size()) return;
  std::va_list arguments;
  va_start(arguments, format);
  char* const text = reinterpret_cast<char*>(&buffer[position]);
  const u32 length = std::vsnprintf(text, kMaxTextLength, format, arguments);
  va_end(arguments);
  // vsnprintf returns the untruncated length: for 80 characters, 63 were stored, and the next text
  // overwrites the terminator.
  position += std::min(length, kMaxTextLength - 1);
}
