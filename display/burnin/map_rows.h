// Calculates which data of a map (processor/map_format.h) the hardware reads when a frame updates only some rows of the
// panel.
#pragma once
#include "common/types.h"

struct MapRows {
  u32 first_entry, entries;  // position and size of the entries in bytes
  u32 count;                 // rows of samples
};

// Returns the part of a map's table, and the number of rows of samples, that the hardware needs for `rows` rows of the
// panel, beginning at `first_row`. Each row of samples consists of `row_samples` samples, and is valid for a group of
// panel rows. `format` is the register that contains the size of the groups, and the position of the panel's first row
// in its group.
template <typename Format>
MapRows find_map_rows(const Format& format, u32 row_samples, u32 first_row, u32 rows) {
  const u32 code = format.y_exponent;
  const u32 phase = format.row_phase == 2 && code == 1 ? 1 : +format.row_phase;
  const u32 shared = 1u << code;  // number of panel rows for a row of samples
  const u32 start = phase + first_row, first = start / shared;
  const u32 half = format.has_no_half_row ? 0 : shared / 2;
  const u32 last = (start + rows + shared - half - 2) / shared;
  const u32 count = last - first + 1;
  constexpr u32 kRunLength = 128;  // number of samples in a run; the map has an entry for each run
  const u32 row_size = (row_samples + kRunLength - 1) / kRunLength * static_cast<u32>(sizeof(u32));
  return {first * row_size, count * row_size, count};
}
