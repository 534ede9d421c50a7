// What a chip can be set to and what it calls each value: intervals, ranges, filters. Tables go from the largest value to the
// smallest or the other way round, and are not empty.
#pragma once
#include <algorithm>
#include <span>

#include "common/writer.h"

struct ChipSetting {
  u32 value;  // of an interval: microseconds
  u32 code;
};
using ChipSettings = std::span<const ChipSetting>;

// The first that is not above the request, else the last: of intervals the slowest that is fast enough.
constexpr const ChipSetting& HMX_interval_table_floor(ChipSettings table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const ChipSetting& entry) { return entry.value <= request; });
  return found == table.end() ? table.back() : *found;
}
// The first that is not below the request, else the last.
constexpr const ChipSetting& HMX_interval_table_ceil(ChipSettings table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const ChipSetting& entry) { return entry.value >= request; });
  return found == table.end() ? table.back() : *found;
}
// Null if the chip has no such code.
constexpr const ChipSetting* HMX_interval_table_find(ChipSettings table, u32 code) {
  const auto found = std::ranges::find(table, code, &ChipSetting::code);
  return found == table.end() ? nullptr : &*found;
}
// The values alone. False: there was no room for all of them.
inline bool write_values(Writer& out, ChipSettings table) {
  return std::ranges::all_of(table, [&](const ChipSetting& entry) { return out.write(entry.value); });
}
