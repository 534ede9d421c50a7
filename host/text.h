// Text for people: formatted like printf, times and tables.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "common/types.h"

namespace host {

// What a field of fixed size holds, up to its terminator if it has one.
std::string text_of(std::span<const std::byte> field);
template <std::size_t size>
std::string text_of(const char (&field)[size]) {
  return text_of(std::as_bytes(std::span(field)));
}

[[gnu::format(printf, 1, 2)]] std::string print(const char* format, ...);

std::string seconds(u64 nanoseconds);              // "0.001234"
std::string seconds_of_ticks(u64 ticks);           // of the 24 MHz counter that the firmware stamps with
std::string characters(u64 packed, int size = 8);  // a name or tag packed with its first character highest

// Columns as wide as their widest cell. A row ends where its cells end.
using Rows = std::vector<std::vector<std::string>>;
std::string table(const Rows& rows, const std::string& indent = "  ");

}  // namespace host
