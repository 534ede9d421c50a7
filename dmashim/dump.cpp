#include "dmashim/dump.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

constinit HostMemory dump_text;

namespace {
constexpr u32 kLongestText = 64;
u32 position = 4;
}  // namespace

void dump_printf(const char* format, ...) {
  const auto buffer = dump_text.bytes();
  if (position + kLongestText + 2 >= buffer.size()) return;
  std::va_list arguments;
  va_start(arguments, format);
  char* const text = reinterpret_cast<char*>(&buffer[position]);
  const u32 length = std::vsnprintf(text, kLongestText, format, arguments);
  va_end(arguments);
  position += std::min(length, kLongestText - 1);
}
