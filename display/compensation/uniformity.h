// Compensates for differences between the parts of the panel. There is a grid of corrections for each colour, and the
// hardware interpolates linearly between its points.
#pragma once
#include "display/compensation/compensator.h"

class UniformityCompensator {
 public:
  static constexpr u32 kMaxCellsPerSide = 64;
  using Plane = std::vector<u32>;  // the corrections of one colour, row by row (4.28)
  struct Axis {
    std::vector<u32> bounds;  // where each part of the panel ends; there are `Grid::size` - 1 parts
    // 1 / width of each part, with the fractional bits that the hardware block has requested in `attach`.
    std::vector<u32> steps;
  };

  // The correction data; `size` is the number of rows and columns.
  struct Grid {
    u32 size = 0;
    // Two register values that the host sets and the hardware receives unchanged.
    std::array<u32, 2> values{};
    std::array<Plane, 3> planes;
    Axis columns, rows;
  };

  explicit UniformityCompensator(GXV::PipeServices& pipe) : pipe_(pipe) {}

  void attach(CompensatorClient& client, FixedPointFormat steps) {
    client_ = &client;
    steps_ = steps;
  }
  GXVStatus set(bool enable, Grid grid);
  void set_enabled(bool on) { is_enabled_ = on; }
  void set_hardware_active(bool on);
  bool is_active() const { return is_enabled_ && is_hardware_active_; }
  const Grid& grid() const { return grid_; }

  // The record that the host reads and writes. In version 2, the grid is in `buffer`. Version 1 has two pages: the
  // first contains everything, the second only the bounds of the panel's parts.
  GXVStatus get_record(UniformityRecord& record, GXV::BlockParameters page, std::span<u8> buffer);
  GXVStatus set_record(const UniformityRecord& record, GXV::BlockParameters page, std::span<u8> buffer);

 private:
  GXVStatus get_v1(UniformityRecord& record, u64 page) const;
  GXVStatus set_v1(const UniformityRecord& record, u64 page);
  GXVStatus get_v2(UniformityGridRecord& record, std::span<u8> buffer) const;
  GXVStatus set_v2(const UniformityGridRecord& record, std::span<const u8> buffer);
  void repair_bounds(Axis& axis, u32 size) const;
  void changed();

  GXV::PipeServices& pipe_;
  CompensatorClient* client_ = nullptr;
  FixedPointFormat steps_{};
  Grid grid_;
  bool is_enabled_ = false, is_hardware_active_ = false;
};
