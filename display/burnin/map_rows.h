// What the hardware reads of a map (processor/map_format.h) when a frame updates only some rows of the panel.
#pragma once
#include "common/types.h"

struct MapRows {
  u32 first_entry, entries;  // bytes
  u32 count;                 // rows of samples
};

// The format is a map's register: it says how many rows of the panel share a sample, and where the first ones begin.
template <typename Format>
MapRows rows_of_map(const Format& format, u32 across, u32 first_row, u32 rows) {
  const u32 code = format.y_code;
  const u32 phase = format.row_phase == 2 && code == 1 ? 1 : +format.row_phase;
  const u32 start = phase + first_row, first = start >> code;
  const u32 half = format.has_no_half_row ? 0 : (1u << code) >> 1;
  const u32 count = ((start + rows + (1u << code) - half - 2) >> code) - first + 1;
  const u32 row_size = ((across + 0x7F) >> 5) & 0xFFC;
  return {first * row_size, count * row_size, count};
}
