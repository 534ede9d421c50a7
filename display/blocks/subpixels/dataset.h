// The correction of the panel's subpixels for a range of brightness: how strong it is by brightness and grey, and for each
// colour a plane with a sample for every other subpixel.
#pragma once
#include "display/blocks/subpixels/data_format.h"
#include "display/memory/io_memory.h"

struct SPUCDataset {
  static constexpr u32 kPoints = SpucData::kPoints;
  using Row = std::array<u16, kPoints>;                    // by grey
  using Tables = std::array<std::array<Row, kPoints>, 3>;  // by colour, then brightness

  struct Plane {
    IoMemory samples, entries;
    u32 size = 0;  // of the samples, as they are coded
  };

  SPUCDataset(const SpucHeader& header, u32 width, u32 height);
  bool alloc_planes();  // false: there is no memory

  u32 data_size() const;                  // of what `parse` takes
  bool parse(std::span<const u8> data);   // false: it makes no sense
  void encode(std::span<const u8> data);  // the planes

  bool covers(u32 nits) const { return nits > lowest && nits <= highest; }

  const u32 version;
  u32 lowest, highest;      // nits in 16.16
  const u32 width, height;  // of the panel
  const u32 columns, rows;  // of the planes
  Row brightness{};         // nits, from the lowest on
  std::array<u8, kPoints> greys{};
  Tables values{}, upper_values{};
  std::array<Plane, 3> planes;
  bool is_ready = false;

 private:
  const u32 source_columns_, source_rows_;
};
