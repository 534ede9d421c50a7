// Collects the text that `Info` and similar functions print, for unit tests.
#pragma once
#include <cstdarg>
#include <cstdio>
#include <string>
#include <utility>

inline std::string printed_text;

inline int print_text(const char* format, ...) {
  char text[512];
  std::va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  printed_text += text;
  return length;
}

template <typename Print>
std::string capture_text(Print print) {
  printed_text.clear();
  print(print_text);
  return std::exchange(printed_text, {});
}
