// Collects the text that `Info` and similar functions print, for unit tests.
#pragma once
#include <cstdarg>
#include <cstdio>
#include <string>
#include <utility>

inline std::string told;

inline int tell(const char* format, ...) {
  char text[512];
  std::va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  told += text;
  return length;
}

template <typename Speaker>
std::string what_tells(Speaker speaker) {
  told.clear();
  speaker(tell);
  return std::exchange(told, {});
}
