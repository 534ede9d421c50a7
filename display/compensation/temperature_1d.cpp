#include "display/compensation/temperature_1d.h"

#include <algorithm>
#include <numeric>

#include "display/library/log.h"

void TemperatureCompensator1D::set_region_temperatures(const Temperatures& temperatures) {
  const bool is_first = !std::exchange(is_configured_, true);
  temperatures_ = temperatures;
  // Clients are notified even if the colours are not corrected, because some of them need the temperature itself.
  notify(is_first ? &CompensatorClient::reconfigure : &CompensatorClient::refresh);
  if (temperatures[0] && !std::exchange(is_published_, true))
    pipe_.publish("InitialPanelTemperature", static_cast<u32>(temperatures[0]));
}

s32 TemperatureCompensator1D::average_temperature() const {
  return static_cast<s32>(std::accumulate(temperatures_.begin(), temperatures_.end(), s64{0}) / 4);
}

TemperatureCompensator1D::Temperatures TemperatureCompensator1D::clamped_temperatures() const {
  const std::span keys = table().keys();
  Temperatures clamped;
  std::ranges::transform(temperatures_, clamped.begin(),
                         [&](s32 each) { return std::clamp(each, keys.front(), keys.back()); });
  return clamped;
}

GXVStatus TemperatureCompensator1D::get_record(TempCompRecord& record, GXV::BlockParameters page) {
  const u64 row = page.empty() ? 0 : page[0];
  const u32 count = std::min(table_->entry_count(), CompensationTable::kMaxEntries);
  if (row >= std::max(table_->rows(), 1u)) return GXV_INVALID;
  record = {};
  record.parts = kHasTable | (is_configured_ ? kHasTemperatures : 0);
  if (table_->rows() > 1) {
    record.version = 3;
    record.grid.rows = table_->rows();
    record.grid.row_key = table_->row_key(static_cast<u32>(row));
    record.grid.range = table_->range();
    record.grid.count = count;
    record.grid.selected_row = row_key();
    for (u32 i = 0; i < count; ++i) record.grid.entries[i] = table_->cell(static_cast<u32>(row), i);
    std::ranges::copy(temperatures_, record.grid.temperatures);
  } else {
    record.version = 1;
    record.plain.count = count;
    for (u32 i = 0; i < count; ++i) record.plain.entries[i] = table_->entry(i);
    std::ranges::copy(temperatures_, record.plain.temperatures);
  }
  return GXV_OK;
}

GXVStatus TemperatureCompensator1D::set_record(const TempCompRecord& record, GXV::BlockParameters page) {
  if (record.version >= 1 && record.version <= 2) return set_single_row(record);
  if (record.version >= 3 && record.version <= 4) {
    const u64 row = page.empty() ? 0 : page[0];
    return row < CompensationTable::kMaxRows ? set_grid_row(record, static_cast<u32>(row)) : GXV_INVALID;
  }
  log_error("GXV %s: unsupported struct version: %u\n", "set", record.version);
  return GXV_INVALID;
}

GXVStatus TemperatureCompensator1D::set_single_row(const TempCompRecord& record) {
  const auto& [entries, count, reserved, temperatures, reserved2] = record.plain;
  if (record.parts & kHasTable) {
    auto table = make_table_from_entries(entries, count);
    if (!table) return GXV_ERROR;
    replace(std::move(table));
    on_table_changed();
  }
  if (!(record.parts & kHasTemperatures)) return GXV_OK;
  if (record.version == 1)
    set_region_temperatures(std::to_array(temperatures));
  else
    set_temperature(temperatures[0]);
  return GXV_OK;
}

GXVStatus TemperatureCompensator1D::set_grid_row(const TempCompRecord& record, u32 page) {
  const auto& grid = record.grid;
  if (record.parts & kHasTable) {
    if (page == 0) {
      auto table = make_grid_table(grid.entries, grid.count, grid.row_key, grid.rows, grid.range);
      if (!table) return GXV_ERROR;
      replace(std::move(table));
    } else {
      const auto entries = used_entries(grid.entries, grid.count);
      if (page >= table_->rows() || entries.size() != table_->entry_count() ||
          grid.row_key < table_->row_key(page - 1))
        return GXV_INVALID;
      table_->set_grid_row(page, grid.row_key, entries);
    }
    if (page + 1 == table_->rows()) {
      normalize_table();
      on_table_changed();
    }
  }
  if (!(record.parts & kHasTemperatures)) return GXV_OK;
  if (record.version == 3)
    set_region_temperatures(std::to_array(grid.temperatures));
  else
    set_temperature(grid.temperatures[0]);
  update(grid.selected_row);
  return GXV_OK;
}
