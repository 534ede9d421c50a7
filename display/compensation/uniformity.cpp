#include "display/compensation/uniformity.h"

#include <algorithm>

#include "display/library/log.h"

void UniformityCompensator::changed() {
  if (client_) client_->reconfigure();
}

void UniformityCompensator::set_hardware_active(bool on) {
  if (std::exchange(is_hardware_active_, on) != on) changed();
}

// Parts end further and further away, and the last one at the panel's edge.
void UniformityCompensator::repair(Bounds& bounds, u32 size) {
  u32 last = 0;
  for (; last < bounds.size(); ++last) {
    if (last > 0 && bounds[last] <= bounds[last - 1]) break;
    if (bounds[last] >= size) return;
  }
  log_error("GXV Uniformity Compensator set(): grid too small for panel (%d < %d).\n", bounds[last - 1],
            size);
  bounds[last - 1] = size;
}

GXVStatus UniformityCompensator::set(bool enable, Grid grid) {
  is_enabled_ = enable;
  if (enable) {
    if (grid.size < 2 || grid.size > kMostCells) return GXV_INVALID;
    repair(grid.columns, pipe_.width);
    repair(grid.rows, pipe_.height);
    grid_ = std::move(grid);
  }
  changed();
  return GXV_OK;
}

namespace {
constexpr u32 kCells = UniformityRecord::kCells, kBounds = UniformityRecord::kBounds;

// The second page has the bounds in other places.
struct BoundsPage {
  u32 version, reserved;
  u32 rows[kBounds], columns[kBounds];
};

GXVStatus refuse_page(const char* operation) {
  log_error("GXV %s: Illegal page number\n", operation);
  return GXV_ERROR;
}
}  // namespace

GXVStatus UniformityCompensator::get_v1(UniformityRecord& record, GXV::BlockParameters page) {
  const u64 number = page.empty() ? 0 : page[0];
  if (number > 1) return refuse_page(__func__);
  record = {.version = 1};
  const auto copy = [](const Bounds& bounds, u32* to) {
    std::ranges::copy_n(bounds.begin(), std::min<u32>(static_cast<u32>(bounds.size()), kBounds), to);
  };
  if (number == 1) {
    if (!is_enabled_) return GXV_OK;
    auto& bounds = reinterpret_cast<BoundsPage&>(record);
    copy(grid_.columns, bounds.columns);
    copy(grid_.rows, bounds.rows);
    return GXV_OK;
  }
  record.is_enabled = is_enabled_;
  std::ranges::copy(grid_.values, record.values);
  copy(grid_.columns, record.columns);
  copy(grid_.rows, record.rows);
  const u32 cells = std::min(grid_.size, kCells);
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 row = 0; row < cells; ++row)
      std::ranges::copy_n(grid_.planes[colour].begin() + row * grid_.size, cells, record.grid[colour][row]);
  return GXV_OK;
}

GXVStatus UniformityCompensator::set_v1(const UniformityRecord& record, GXV::BlockParameters page) {
  if (record.version != 1) return GXV_UNSUPPORTED;
  const u64 number = page.empty() ? 0 : page[0];
  if (number > 1) return refuse_page(__func__);
  if (number == 1) {
    const auto& bounds = reinterpret_cast<const BoundsPage&>(record);
    grid_.columns.assign(std::begin(bounds.columns), std::end(bounds.columns));
    grid_.rows.assign(std::begin(bounds.rows), std::end(bounds.rows));
    changed();
    return GXV_OK;
  }
  Grid grid{.size = kCells,
            .values = {record.values[0], record.values[1]},
            .columns = Bounds(std::begin(record.columns), std::end(record.columns)),
            .rows = Bounds(std::begin(record.rows), std::end(record.rows))};
  for (u32 colour = 0; colour < 3; ++colour)
    for (const auto& row : record.grid[colour])
      grid.planes[colour].insert(grid.planes[colour].end(), std::begin(row), std::end(row));
  return set(record.is_enabled & 1, std::move(grid));
}
