#include "display/compensation/uniformity.h"

#include <algorithm>
#include <cstring>

#include "display/library/log.h"

void UniformityCompensator::changed() {
  if (client_) client_->reconfigure();
}

void UniformityCompensator::set_hardware_active(bool on) {
  if (std::exchange(is_hardware_active_, on) != on) changed();
}

// Corrects the positions at which the parts of the panel end (`bounds`): they must increase, and the last one must be
// the edge of the panel.
void UniformityCompensator::repair_bounds(Axis& axis, u32 size) const {
  auto& [bounds, steps] = axis;
  u32 last = 0;
  while (last < bounds.size() && (last == 0 || bounds[last] > bounds[last - 1]) && bounds[last] < size)
    ++last;
  if (last == bounds.size() || (last && bounds[last] <= bounds[last - 1])) {
    log_error("GXV Uniformity Compensator set(): grid too small for panel (%d < %d).\n", bounds[last - 1],
              size);
    bounds[last - 1] = size;
  }
  steps.resize(bounds.size());
  u32 before = 0;
  for (u32 i = 0; i < bounds.size() && bounds[i] > before; before = bounds[i++])
    steps[i] = (1u << steps_.fraction) / (bounds[i] - before);
}

GXVStatus UniformityCompensator::set(bool enable, Grid grid) {
  is_enabled_ = enable;
  if (enable) {
    if (grid.size < 2 || grid.size > kMaxCellsPerSide) return GXV_INVALID;
    repair_bounds(grid.columns, pipe_.width);
    repair_bounds(grid.rows, pipe_.height);
    grid_ = std::move(grid);
  }
  changed();
  return GXV_OK;
}

// --- For the host ----------------------------------------------------------------------------------------------------

namespace {
constexpr u32 kCellsPerSide = UniformityRecord::kCellsPerSide,
              kCellBoundaryCount = UniformityRecord::kCellBoundaryCount;

// The second page of the host's record. It contains only the bounds, which are not at the same position as in the first
// page (UniformityRecord).
struct GridBoundsPage {
  u32 version, reserved;
  u32 rows[kCellBoundaryCount], columns[kCellBoundaryCount];
};

GXVStatus report_illegal_page(const char* operation) {
  log_error("GXV %s: Illegal page number\n", operation);
  return GXV_ERROR;
}

// Copies the elements of `from` for which `to` has room.
void copy(const std::vector<u32>& from, std::span<u32> to) {
  std::ranges::copy_n(from.begin(), static_cast<s64>(std::min(from.size(), to.size())), to.begin());
}
std::vector<u32> first_values(std::span<const u32> values, u32 count) {
  return {values.begin(), values.begin() + count};
}
}  // namespace

GXVStatus UniformityCompensator::get_record(UniformityRecord& record, GXV::BlockParameters page,
                                            std::span<u8> buffer) {
  const u64 number = page.empty() ? 0 : page[0];
  if (buffer.empty()) return get_v1(record, number);
  return number ? GXV_INVALID : get_v2(reinterpret_cast<UniformityGridRecord&>(record), buffer);
}

GXVStatus UniformityCompensator::set_record(const UniformityRecord& record, GXV::BlockParameters page,
                                            std::span<u8> buffer) {
  const u64 number = page.empty() ? 0 : page[0];
  if (record.version == 1) return set_v1(record, number);
  if (record.version != UniformityGridRecord::kVersion) return GXV_UNSUPPORTED;
  return number ? GXV_INVALID : set_v2(reinterpret_cast<const UniformityGridRecord&>(record), buffer);
}

GXVStatus UniformityCompensator::get_v1(UniformityRecord& record, u64 page) const {
  if (page > 1) return report_illegal_page(__func__);
  record = {.version = 1};
  if (page == 0) {
    record.is_enabled = is_enabled_;
    std::ranges::copy(grid_.values, record.values);
  }
  if (!is_enabled_) return GXV_OK;
  if (page == 1) {
    auto& bounds = reinterpret_cast<GridBoundsPage&>(record);
    copy(grid_.columns.bounds, bounds.columns);
    copy(grid_.rows.bounds, bounds.rows);
    return GXV_OK;
  }
  copy(grid_.columns.bounds, record.columns);
  copy(grid_.rows.bounds, record.rows);
  const u32 cells = std::min(grid_.size, kCellsPerSide);
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 row = 0; row < cells; ++row)
      std::ranges::copy_n(grid_.planes[colour].begin() + row * grid_.size, cells, record.grid[colour][row]);
  return GXV_OK;
}

GXVStatus UniformityCompensator::set_v1(const UniformityRecord& record, u64 page) {
  if (page > 1) return report_illegal_page(__func__);
  if (page == 1) {
    const auto& bounds = reinterpret_cast<const GridBoundsPage&>(record);
    grid_.columns.bounds = first_values(bounds.columns, kCellBoundaryCount);
    grid_.rows.bounds = first_values(bounds.rows, kCellBoundaryCount);
    repair_bounds(grid_.columns, pipe_.width);
    repair_bounds(grid_.rows, pipe_.height);
    changed();
    return GXV_OK;
  }
  Grid grid{.size = kCellsPerSide,
            .values = {record.values[0], record.values[1]},
            .columns = {first_values(record.columns, kCellBoundaryCount), {}},
            .rows = {first_values(record.rows, kCellBoundaryCount), {}}};
  for (u32 colour = 0; colour < 3; ++colour)
    for (const auto& row : record.grid[colour])
      grid.planes[colour].insert(grid.planes[colour].end(), std::begin(row), std::end(row));
  return set(record.is_enabled & 1, std::move(grid));
}

GXVStatus UniformityCompensator::get_v2(UniformityGridRecord& record, std::span<u8> buffer) const {
  using Record = UniformityGridRecord;
  const u32 plane = grid_.size * grid_.size * static_cast<u32>(sizeof(u32));
  if (buffer.size() < 3 * plane) return GXV_INVALID;
  record = {.version = Record::kVersion, .flags = Record::kEnabled};
  std::ranges::copy(grid_.values, record.values);
  if (!is_enabled_) return GXV_OK;
  for (u32 colour = 0; colour < 3; ++colour)
    std::memcpy(buffer.data() + colour * plane, grid_.planes[colour].data(), plane);
  copy(grid_.columns.bounds, record.columns);
  copy(grid_.rows.bounds, record.rows);
  for (const auto& [axis, to] :
       {std::pair(&grid_.columns, &record.column_axis), {&grid_.rows, &record.row_axis}}) {
    copy(axis->bounds, to->bounds);
    copy(axis->steps, to->steps);
  }
  record.size = grid_.size;
  record.flags |= Record::kHasAxes;
  return GXV_OK;
}

// Handles version 2 of the host's record. Refuses second-order interpolation, which the hardware does not support.
GXVStatus UniformityCompensator::set_v2(const UniformityGridRecord& record, std::span<const u8> buffer) {
  using Record = UniformityGridRecord;
  const bool on = record.flags & Record::kEnabled;
  if (!on) return set(false, {});
  if (record.size < 2 || record.size > kMaxCellsPerSide) return GXV_INVALID;
  const u32 cells = record.size * record.size, bounds = record.size - 1;
  if (buffer.size() < 3 * cells * sizeof(u32)) return GXV_INVALID;
  if (record.flags & Record::kSecondOrderInterpolation) return GXV_UNSUPPORTED;
  Grid grid{.size = record.size,
            .values = {record.values[0], record.values[1]},
            .columns = {first_values(record.columns, bounds), {}},
            .rows = {first_values(record.rows, bounds), {}}};
  for (u32 colour = 0; colour < 3; ++colour) {
    grid.planes[colour].resize(cells);
    std::memcpy(grid.planes[colour].data(), buffer.data() + colour * cells * sizeof(u32),
                cells * sizeof(u32));
  }
  const GXVStatus status = set(true, std::move(grid));
  if (status != GXV_OK || !(record.flags & Record::kHasAxes)) return status;
  for (const auto& [from, axis] :
       {std::pair(&record.column_axis, &grid_.columns), {&record.row_axis, &grid_.rows}}) {
    axis->bounds = first_values(from->bounds, bounds);
    std::ranges::copy_n(from->steps, bounds - 1, axis->steps.begin());
  }
  changed();
  return GXV_OK;
}
