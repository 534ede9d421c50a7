// Records with which the host accesses the compensators of the panel.
#pragma once
#include <cstddef>

#include "display/compensation/table.h"

using CompensationEntries = CompensationTable::Entry[CompensationTable::kMaxEntries];

enum CompensationFlags : u8 { kHasTable = 1, kHasTemperatures = 2, kHasAxes = 4 };

// In versions 3 and 4, the table has several rows. Each request of the host reads or writes one row, whose number is a
// parameter of the request.
struct TempCompRecord {
  u32 version;
  u8 parts;
  u8 reserved[3];
  union {
    struct {
      CompensationEntries entries;
      u32 count, reserved;
      // Temperatures of the panel's four quarters. In version 2 of the record, only the first value is used, for the
      // whole panel.
      s32 temperatures[4];
      u8 reserved2[32];
    } plain;
    struct {
      u32 rows;
      s32 row_key;
      CompensationTable::KeyRange range;
      CompensationEntries entries;
      u32 count, reserved, selected_row;
      // Temperatures of the panel's four quarters. In version 4 of the record, only the first value is used, for the
      // whole panel.
      s32 temperatures[4];
    } grid;
  };
};
static_assert(sizeof(TempCompRecord) == 384);

// If the table has several rows, the host reads only the first one. A table that the host writes has a single row.
struct TempComp2DRecord {
  static constexpr u32 kCellsPerSide = 18, kCellBoundaryCount = kCellsPerSide - 1;
  u32 version;
  u8 parts;
  u8 reserved[3];
  CompensationTable::KeyRange range;
  CompensationEntries entries;
  u32 count;
  u8 is_active;  // read-only
  u8 reserved2[3];
  s32 temperatures[kCellsPerSide][kCellsPerSide];  // temperatures of the panel's parts, row by row
  u32 columns[kCellBoundaryCount], rows[kCellBoundaryCount];
};
static_assert(sizeof(TempComp2DRecord) == 1788);

struct BacklightCompRecord {
  u32 version;
  CompensationEntries entries;
  u32 count;
  u8 is_active;
  u8 reserved[3];
  s32 key;
  ColourGains gains;
};
static_assert(sizeof(BacklightCompRecord) == 348);

struct UniformityRecord {
  static constexpr u32 kCellsPerSide = 18, kCellBoundaryCount = kCellsPerSide - 1;
  u32 version, reserved;
  u8 is_enabled;
  u8 reserved2[3];
  u32 values[2];
  u32 columns[kCellBoundaryCount], rows[kCellBoundaryCount];
  u32 grid[3][kCellsPerSide][kCellsPerSide];  // corrections of the panel's parts, by colour and row
  u32 reserved3;
};
static_assert(sizeof(UniformityRecord) == 4048);

// Version 2 of `UniformityRecord`. Its grid may be larger, and is stored in the host's memory, ordered by colour and
// row.
struct UniformityGridRecord {
  static constexpr u32 kVersion = 2, kMaxCellsPerSide = 64, kCellBoundaryCount = kMaxCellsPerSide - 1;
  enum Flags : u8 { kEnabled = 1, kSecondOrderInterpolation = 2, kHasAxes = 4 };
  struct Axis {
    u32 bounds[kCellBoundaryCount];
    // For the column or row of the grid that ends at the same index in `bounds`: 1 / its size in pixels, as a 12.20
    // number. When the host writes the record, the value of the last column or row is ignored and calculated instead.
    u32 steps[kCellBoundaryCount - 1];
  };

  u32 version, reserved;
  u8 flags;
  u8 reserved2[3];
  u32 values[2];
  u32 columns[kCellBoundaryCount], rows[kCellBoundaryCount];
  Axis column_axis, row_axis;  // in the format of the hardware; only valid with kHasAxes
  u32 size;
  u64 grid;
  u32 grid_size;  // size of the grid in bytes
  u8 reserved3[2508];
};
static_assert(sizeof(UniformityGridRecord) == sizeof(UniformityRecord));
static_assert(offsetof(UniformityGridRecord, size) == 1524);
