// How often a chip can measure, the longest interval first, and what it calls each.
#pragma once
#include <algorithm>
#include <span>

#include "common/types.h"

struct HMX_interval {
  u32 interval;  // microseconds
  u32 code;
};
using HMX_interval_table = std::span<const HMX_interval>;  // of the following, none may be empty

// The slowest that is at least as fast as requested, else the fastest.
constexpr const HMX_interval& HMX_interval_table_floor(HMX_interval_table table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const HMX_interval& entry) { return entry.interval <= request; });
  return found == table.end() ? table.back() : *found;
}
// The first that is not faster than requested, else the fastest.
constexpr const HMX_interval& HMX_interval_table_ceil(HMX_interval_table table, u32 request) {
  const auto found =
      std::ranges::find_if(table, [&](const HMX_interval& entry) { return entry.interval >= request; });
  return found == table.end() ? table.back() : *found;
}
// Null if the chip has no such code.
constexpr const HMX_interval* HMX_interval_table_find(HMX_interval_table table, u32 code) {
  const auto found = std::ranges::find(table, code, &HMX_interval::code);
  return found == table.end() ? nullptr : &*found;
}
