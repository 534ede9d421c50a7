#include "display/compensation/temperature_2d.h"

#include <algorithm>

#include "display/library/log.h"

std::span<const u32> TemperatureCompensator2D::axis(u32 which) const {
  switch (which) {
    case 0: return columns_;
    case 1: return rows_;
    default: return {};
  }
}

TemperatureCompensator2D::GridCentre TemperatureCompensator2D::centre() const {
  const auto& range = table().range();
  const s32 temperature = grid_[middle_row_][middle_column_];
  const s32 known = std::clamp(temperature, range.lowest_key, std::max(range.lowest_key, range.highest_key));
  return {s64{known} - temperature, known};
}

// Returns the temperature with which the table is used for a part of the panel. The difference between the part and the
// panel's centre is multiplied by the scale of the table. Then the temperature of the centre, limited to the range of
// the table, is added.
s32 TemperatureCompensator2D::scale_temperature_for_table(s32 temperature, const GridCentre& centre) const {
  const s64 here = s64{temperature} + centre.offset;
  const __int128 lost_scale = 0x1'0000 - s64{table().range().scale};
  const s64 lost = static_cast<s64>(lost_scale * (here - centre.temperature) >> 16);
  return static_cast<s32>(here - lost);
}

void TemperatureCompensator2D::convert_grid_to_table_temperatures() {
  grid_ = measured_;
  const GridCentre middle = centre();
  for (auto& row : grid_)
    for (s32& cell : row) cell = scale_temperature_for_table(cell, middle);
}

void TemperatureCompensator2D::on_table_changed() {
  const auto middle = [](const Bounds& bounds, u32 size) {
    const auto found = std::ranges::find_if(bounds, [=](u32 bound) { return bound >= size / 2; });
    return static_cast<u32>(found - bounds.begin());
  };
  middle_column_ = middle(columns_, pipe_.width);
  middle_row_ = middle(rows_, pipe_.height);
  convert_grid_to_table_temperatures();
  notify(&CompensatorClient::reconfigure);
}

ColourGains TemperatureCompensator2D::lookup_cell(u32 column, u32 row) const {
  const s32 temperature = grid_[std::min(row, kCellsPerSide - 1)][std::min(column, kCellsPerSide - 1)];
  return table().lookup_interpolated(scale_temperature_for_table(temperature, centre()));
}

GXVStatus TemperatureCompensator2D::get_record(TempComp2DRecord& record) {
  record = {.version = 1, .range = table_->range(), .is_active = is_active()};
  record.parts = kHasTable | kHasAxes | (is_configured_ ? kHasTemperatures : 0);
  record.count = table_->entry_count();
  for (u32 i = 0; i < std::min(record.count, CompensationTable::kMaxEntries); ++i)
    record.entries[i] = table_->cell(0, i);
  for (u32 row = 0; row < kCellsPerSide; ++row) std::ranges::copy(grid_[row], record.temperatures[row]);
  std::ranges::copy(columns_, record.columns);
  std::ranges::copy(rows_, record.rows);
  return GXV_OK;
}

// Sets the positions at which the parts of the panel end, in one direction. They must increase, and the last one must
// be the edge of the panel.
void TemperatureCompensator2D::set_bounds(Bounds& bounds, const u32 (&new_bounds)[kCellBoundaryCount],
                                          u32 size, bool logs_error) {
  std::ranges::copy(new_bounds, bounds.begin());
  for (u32 i = 0; i < kCellBoundaryCount; ++i) {
    if (i + 1 < kCellBoundaryCount && bounds[i + 1] >= size) return;
    if (i + 1 < kCellBoundaryCount && bounds[i + 1] > bounds[i]) continue;
    bounds[i] = size;
    if (logs_error) log_error("GXV WARNING 2D Comp Handler set: grid too small for panel.\n");
    return;
  }
}

GXVStatus TemperatureCompensator2D::set_record(const TempComp2DRecord& record) {
  if (record.version != 1) {
    log_error("GXV %s: unsupported struct version: %u\n", "set", record.version);
    return GXV_ERROR;
  }
  bool is_other_form = !is_configured_;
  const bool has_grid = record.parts & kHasTemperatures;
  if (record.parts & kHasAxes) {
    set_bounds(columns_, record.columns, pipe_.width, has_grid);
    set_bounds(rows_, record.rows, pipe_.height, has_grid);
    has_axes_ = is_other_form = true;
  }
  if (has_grid) {
    for (u32 row = 0; row < kCellsPerSide; ++row)
      std::ranges::copy(record.temperatures[row], measured_[row].begin());
    is_configured_ = true;
  }
  if (record.parts & kHasTable) {
    if (auto table = make_table_from_entries(record.entries, record.count, record.range))
      replace(std::move(table));
    else
      log_error("GXV %s Warning: couldn't allocate new 2DTC LUT\n", "set");
    is_other_form = true;
  }
  if (is_other_form) {
    on_table_changed();
  } else {
    convert_grid_to_table_temperatures();
    notify(&CompensatorClient::refresh);
  }
  return GXV_OK;
}

void TemperatureCompensator2D::reset_default_grid(s32 temperature) {
  if (has_axes_) return;
  const auto record = std::make_unique<TempComp2DRecord>();
  record->version = 1;
  record->parts = kHasTemperatures | kHasAxes;
  for (u32 i = 0; i < kCellBoundaryCount; ++i) {
    record->columns[i] = ((i + 1) * pipe_.width * 2 / kCellBoundaryCount + 1) / 2;
    record->rows[i] = ((i + 1) * pipe_.height * 2 / kCellBoundaryCount + 1) / 2;
  }
  // Creates temperatures that decrease from left to right: from `temperature` + `highest` to `temperature` + `lowest`.
  // These limits are part of the compensation table.
  const auto& [lowest_key, highest_key, lowest, highest, scale] = table().range();
  for (auto& row : record->temperatures)
    for (u32 column = 0; column < kCellsPerSide; ++column)
      row[column] = temperature + highest +
                    (lowest - highest) / static_cast<s32>(kCellBoundaryCount) * static_cast<s32>(column);
  static_cast<void>(set_record(*record));
  has_axes_ = false;
}
