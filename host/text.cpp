#include "host/text.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace host {
namespace {
constexpr u64 kTicksPerMicrosecond = 24;
}

std::string text_of(std::span<const std::byte> field) {
  const auto* start = reinterpret_cast<const char*>(field.data());
  return {start, strnlen(start, field.size())};
}

std::string print(const char* format, ...) {
  std::va_list arguments, again;
  va_start(arguments, format);
  va_copy(again, arguments);
  std::string text(std::vsnprintf(nullptr, 0, format, arguments), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  va_end(arguments);
  return text;
}

std::string seconds(u64 nanoseconds) {
  return print("%lu.%06lu", nanoseconds / 1'000'000'000, nanoseconds / 1'000 % 1'000'000);
}

std::string format_ticks_as_seconds(u64 ticks) { return seconds(ticks / kTicksPerMicrosecond * 1'000); }

std::string unpack_characters(u64 packed, int size) {
  std::string text;
  for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) {
    const char character = static_cast<char>(packed >> shift);
    if (!character) break;
    text += character >= ' ' && character <= '~' ? character : '?';
  }
  return text;
}

std::string table(const TableRows& rows, const std::string& indent) {
  std::vector<std::size_t> widths;
  for (const auto& row : rows) {
    widths.resize(std::max(widths.size(), row.size()));
    for (std::size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], row[i].size());
  }
  std::string text;
  for (const auto& row : rows) {
    text += indent;
    for (std::size_t i = 0; i < row.size(); ++i) {
      text += row[i];
      if (i + 1 < row.size()) text += std::string(widths[i] - row[i].size() + 2, ' ');
    }
    text += '\n';
  }
  return text;
}

}  // namespace host
