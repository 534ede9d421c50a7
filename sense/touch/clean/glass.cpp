#include "sense/touch/clean/glass.h"

namespace {
// Calculates the distance of each row's centre from that of the sensor's first row. The nodes of the sensor's first and
// last row may be larger than the others. Rows 0 and 8 are imaginary rows beyond the sensor, whose signal is estimated.
void calculate_row_positions(const CleanGlassGeometry& geometry, s32 (&rows)[kCleanGlassRowCount + 2]) {
  const s32 top = geometry.top.scaled(), bottom = geometry.bottom.scaled();
  rows[0] = -top;
  rows[1] = 0;
  rows[2] = top / 2 + geometry.row.half();
  for (s32 i = 1; i <= 4; ++i) rows[2 + i] = rows[2] + geometry.row.scaled(i);
  rows[7] = rows[6] + geometry.row.half() + geometry.bottom.half();
  rows[8] = rows[7] + bottom;
}
void calculate_column_positions(const CleanGlassGeometry& geometry,
                                s32 (&columns)[kCleanGlassColumnCount + 2]) {
  const s32 side = geometry.side.scaled();
  columns[0] = -side;
  columns[1] = 0;
  columns[2] = side / 2 + geometry.column.half();
  for (s32 i = 1; i <= 3; ++i) columns[2 + i] = columns[2] + geometry.column.scaled(i);
  columns[6] = columns[5] + columns[2];
  columns[7] = columns[6] + side;
}
s32 touchable_margin_outside_nodes(s32 length) { return length * 93 / 256 * 243 / 256; }
}  // namespace

TouchGrid grid_from_geometry(const CleanGlassGeometry& geometry) {
  s32 rows[kCleanGlassRowCount + 2], columns[kCleanGlassColumnCount + 2];
  calculate_row_positions(geometry, rows);
  calculate_column_positions(geometry, columns);
  TouchGrid grid{.rows = kCleanGlassRowCount, .columns = kCleanGlassColumnCount};
  grid.is_large = geometry.row.value >= 500;
  grid.is_clean = true;
  for (s32 row = 0; row < kCleanGlassRowCount + 2; ++row)
    for (s32 column = 0; column < kCleanGlassColumnCount + 2; ++column)
      grid.positions[row][column] = {static_cast<s16>(columns[column]), static_cast<s16>(rows[row])};
  const s32 side = touchable_margin_outside_nodes(geometry.side.scaled());
  grid.min_position = {static_cast<s16>(columns[1] - side),
                       static_cast<s16>(rows[1] - touchable_margin_outside_nodes(geometry.top.scaled()))};
  grid.max_position = {static_cast<s16>(columns[6] + side),
                       static_cast<s16>(rows[7] + touchable_margin_outside_nodes(geometry.bottom.scaled()))};
  return grid;
}
