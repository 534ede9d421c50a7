// Tables of the values that a chip supports (intervals, ranges, filters) with their register codes. They are sorted in
// ascending or descending order and must not be empty.
#pragma once
#include <algorithm>
#include <span>

#include "common/writer.h"

struct ChipSetting {
  u32 value;  // for intervals, in microseconds
  u32 code;
};
using ChipSettings = std::span<const ChipSetting>;

// Returns the first value that is not above the request, or the last value if the whole table is above it. For
// intervals, this is the slowest interval that is fast enough.
constexpr const ChipSetting& HMX_interval_table_floor(ChipSettings table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const ChipSetting& entry) { return entry.value <= request; });
  return found == table.end() ? table.back() : *found;
}
// Returns the first value that is not below the request, or the last value if the whole table is below it.
constexpr const ChipSetting& HMX_interval_table_ceil(ChipSettings table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const ChipSetting& entry) { return entry.value >= request; });
  return found == table.end() ? table.back() : *found;
}
// Returns the setting with this register code, or null if there is none.
constexpr const ChipSetting* HMX_interval_table_find(ChipSettings table, u32 code) {
  const auto found = std::ranges::find(table, code, &ChipSetting::code);
  return found == table.end() ? nullptr : &*found;
}
// Writes only the values, without the register codes. Returns false if they did not fit.
inline bool write_values(Writer& out, ChipSettings table) {
  return std::ranges::all_of(table, [&](const ChipSetting& entry) { return out.write(entry.value); });
}
