// The C library's text formatting. There is no console, so printf and vprintf only return the length.
#include <cstdarg>
#include <cstddef>

#include "common/format.h"

extern "C" int vsnprintf(char* out, std::size_t size, const char* text, std::va_list arguments) {
  return format(out, size, text, arguments);
}

extern "C" int snprintf(char* out, std::size_t size, const char* text, ...) {
  std::va_list arguments;
  va_start(arguments, text);
  const int length = format(out, size, text, arguments);
  va_end(arguments);
  return length;
}

extern "C" int vprintf(const char* text, std::va_list arguments) {
  return format(nullptr, 0, text, arguments);
}

extern "C" int printf(const char* text, ...) {
  std::va_list arguments;
  va_start(arguments, text);
  const int length = vprintf(text, arguments);
  va_end(arguments);
  return length;
}
