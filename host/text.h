// Functions that turn values into text: formatting like printf, times, and tables.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "common/types.h"

namespace host {

// Returns the text in a field of fixed size, which need not have a terminator.
std::string text_of(std::span<const std::byte> field);
template <std::size_t size>
std::string text_of(const char (&field)[size]) {
  return text_of(std::as_bytes(std::span(field)));
}

[[gnu::format(printf, 1, 2)]] std::string print(const char* format, ...);

std::string seconds(u64 nanoseconds);            // for example "0.001234"
std::string format_ticks_as_seconds(u64 ticks);  // converts ticks of the firmware's 24 MHz timebase
// Unpacks a name or tag whose first character is in the highest byte.
std::string unpack_characters(u64 packed, int size = 8);

// Formats rows as a table, in which every column is as wide as its widest cell. Rows may have different numbers of
// cells.
using TableRows = std::vector<std::vector<std::string>>;
std::string table(const TableRows& rows, const std::string& indent = "  ");

}  // namespace host
