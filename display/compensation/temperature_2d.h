// Corrects each part of the panel by its temperature. The parts form a grid whose columns and rows end at given pixels.
// All temperatures are shifted so that the one in the middle of the panel is within the compensation table's range.
#pragma once
#include "display/burnin/temperature_grid.h"
#include "display/compensation/compensator.h"

class TemperatureCompensator2D final : public TemperatureCompensator, public PanelTemperatures {
 public:
  static constexpr u32 kCellsPerSide = TempComp2DRecord::kCellsPerSide,
                       kCellBoundaryCount = TempComp2DRecord::kCellBoundaryCount;

  using TemperatureCompensator::TemperatureCompensator;

  void set_temperature(s32 degrees) override { reset_default_grid(degrees); }
  void reset_default_grid(s32 temperature);  // has no effect if the host has set the geometry of the grid

  // 0: columns, 1: rows; returns where each of them ends, in pixels.
  std::span<const u32> axis(u32 which) const override;
  s32 cell_temperature(u32 column, u32 row) const override { return grid_[row][column]; }
  ColourGains lookup_cell(u32 column, u32 row) const;

  // The record that the host reads and writes.
  GXVStatus get_record(TempComp2DRecord& record);
  GXVStatus set_record(const TempComp2DRecord& record);

 private:
  using Bounds = std::array<u32, kCellBoundaryCount>;
  struct GridCentre {
    s64 offset;
    s32 temperature;
  };

  void set_bounds(Bounds& bounds, const u32 (&new_bounds)[kCellBoundaryCount], u32 size, bool logs_error);
  void on_table_changed() override;
  GridCentre centre() const;
  s32 scale_temperature_for_table(s32 temperature, const GridCentre& centre) const;
  void convert_grid_to_table_temperatures();

  // Temperatures of the panel's parts, row by row: as they were set, and converted for the current table.
  std::array<std::array<s32, kCellsPerSide>, kCellsPerSide> measured_{}, grid_{};
  Bounds columns_{}, rows_{};
  u32 middle_column_ = 0, middle_row_ = 0;
  bool has_axes_ = false;
};
